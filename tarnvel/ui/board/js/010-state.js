// What the page knows besides the server's answers: its address, and what the person has begun.
'use strict';

/** "" on the list of hubs. */
const HUB = location.pathname.match(/^\/hub\/([^/]+)/)?.[1] ?? '';

/** Where the views went that are part of another one. */
const MOVED_VIEWS = {
  hierarchy: { view: '', layout: 'list' },
  files: { view: 'knowledge', tab: 'material' },
};

/** What stands behind the "#": view, card, filters. All that a copied link is to show belongs there. */
function readAddress() {
  const entries = Object.fromEntries(new URLSearchParams(location.hash.slice(1)));
  if (entries.view === 'files') entries.root ??= 'sources';
  return Object.hasOwn(MOVED_VIEWS, entries.view ?? '')
    ? { ...entries, ...MOVED_VIEWS[entries.view] }
    : entries;
}
let address = readAddress();

/** The address with some entries changed; an empty one is dropped. */
function linkTo(changes) {
  return '#' + new URLSearchParams(Object.entries({ ...address, ...changes }).filter(([, value]) => value));
}

/** With `replace`, Back does not stop at the address that is left. */
function go(changes, { replace = false } = {}) {
  // The browser may be elsewhere already, and the event that tells it still on its way.
  address = readAddress();
  history[replace ? 'replaceState' : 'pushState'](null, '', linkTo(changes));
  address = readAddress();
  redraw();
}

/** A `go` for when the server has answered: whoever has gone elsewhere by then is not led away. */
function goFromHere() {
  const here = location.hash;
  return (changes, options) => location.hash === here && go(changes, options);
}

const kept = new Map();

/** State that lasts as long as the page, made at its first use: what was typed survives every change of view. */
function keep(key, make) {
  if (!kept.has(key)) kept.set(key, make());
  return kept.get(key);
}

function forget(key) {
  kept.delete(key);
}

/** What `compute` gave last time, as long as the inputs are the same ones. */
function derived(key, inputs, compute) {
  const last = keep(`derived ${key}`, () => ({}));
  if (last.inputs?.length !== inputs.length || inputs.some((input, i) => input !== last.inputs[i])) {
    Object.assign(last, { value: compute(), inputs });
  }
  return last.value;
}

/** A choice that outlasts the page, where the browser lets us store it. */
function preference(name) {
  return keep(`preference ${name}`, () => {
    try {
      return localStorage.getItem(`dovrask.${name}`) ?? '';
    } catch {
      return '';
    }
  });
}

function prefer(name, value) {
  kept.set(`preference ${name}`, value);
  try {
    localStorage.setItem(`dovrask.${name}`, value);
  } catch {
    // It holds until the page is closed.
  }
}
