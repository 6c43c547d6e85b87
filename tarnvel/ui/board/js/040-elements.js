// The one way to make an element. Views describe what is to be seen; `redraw` changes only what differs, so
// scroll positions, focus and selection stay.

class Shape {
  constructor(selector, props, children) {
    this.selector = selector;
    this.props = props;
    this.children = children;
    this.identity = `${selector} ${props.key ?? props.id ?? ''}`;
  }
}

/**
 * h('a.name.name', { href }, …children). Children are shapes, texts, numbers and lists of them; false, null and
 * "" are left out. Besides attributes and `on…` handlers: `key` tells siblings apart, `mounted` and `drawn` get
 * the element once it stands in the page and after every drawing.
 */
function h(selector, ...rest) {
  const props = rest[0]?.constructor === Object ? rest.shift() : {};
  const children = rest.flat(Infinity).filter((child) => child || child === 0);
  return new Shape(
    selector,
    props,
    children.map((child) => (child instanceof Shape ? child : String(child))),
  );
}

const SVG_TAGS = new Set(['svg', 'use']);
const LIVE_PROPS = new Set(['value', 'checked']);
const OWN_PROPS = new Set(['key', 'mounted', 'drawn']);
const shapes = new WeakMap();
let afterDrawing = [];

function createNode(shape) {
  if (typeof shape === 'string') return document.createTextNode(shape);
  const [tag, ...classes] = shape.selector.split('.');
  const element = SVG_TAGS.has(tag)
    ? document.createElementNS('http://www.w3.org/2000/svg', tag)
    : document.createElement(tag);
  if (classes.length) element.setAttribute('class', classes.join(' '));
  return element;
}

/** Does what a person has asked for, followed by a drawing; a refusal that it lets pass is told in a toast. */
async function carryOut(work) {
  try {
    const result = work();
    redraw();
    if (!(result instanceof Promise)) return;
    await result;
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    toast(error, { tone: 'danger' });
  }
  redraw();
}

const BOXES = '[type=checkbox], [type=radio]';

/** The address of the last drawing. */
let drawnAddress = null;
/** While the same place is drawn anew. An element that is taken out or moved loses the focus; nobody has left it. */
let isRedrawing = false;

function handleEvent(event) {
  if (isRedrawing && event.type === 'blur') return null;
  // Whoever writes Japanese needs Enter and the arrows to put a word together.
  if (event.isComposing && event.type === 'keydown') return null;
  const work = () => shapes.get(event.currentTarget).props[`on${event.type}`]?.(event);
  // A box hears of its "change" after this: drawn before, it would be as it was.
  const early = event.type === 'input' && event.target !== event.currentTarget && event.target.matches(BOXES);
  return early ? work() : carryOut(work);
}

function setProp(element, name, value) {
  if (OWN_PROPS.has(name)) return;
  if (name.startsWith('on')) {
    element.addEventListener(name.slice(2), handleEvent);
  } else if (LIVE_PROPS.has(name) && element.tagName !== 'OPTION') {
    if (element[name] !== value) element[name] = value ?? '';
  } else if (value == null || (value === false && !name.startsWith('aria-'))) {
    element.removeAttribute(name);
  } else {
    element.setAttribute(name, value === true && !name.startsWith('aria-') ? '' : value);
  }
}

function updateNode(node, shape) {
  if (typeof shape === 'string') {
    if (node.data !== shape) node.data = shape;
    return;
  }
  const old = shapes.get(node);
  if (old === shape) return;
  shapes.set(node, shape);
  updateChildren(node, shape.children);
  for (const name in { ...old?.props, ...shape.props }) {
    // A select forgets its value when its options change, and a box ticks itself even when that is refused.
    const stale = name === 'checked' || (name === 'value' && node.tagName === 'SELECT');
    if (stale || shape.props[name] !== old?.props[name]) setProp(node, name, shape.props[name]);
  }
  for (const hook of [!old && shape.props.mounted, shape.props.drawn]) {
    if (hook) afterDrawing.push(() => hook(node));
  }
}

function updateChildren(parent, children) {
  const spare = groupBy(parent.childNodes, (node) => shapes.get(node)?.identity);
  const nodes = children.map((shape) => spare.get(shape.identity)?.shift() ?? createNode(shape));
  for (const unused of spare.values()) unused.forEach((node) => node.remove());
  let place = parent.firstChild;
  nodes.forEach((node, i) => {
    if (node === place) place = place.nextSibling;
    else parent.insertBefore(node, place);
    updateNode(node, children[i]);
  });
}

/** What stands for an element that was drawn anew in another place: it has the same name, and the same text. */
function heirOf(element) {
  if (element.isConnected) return element;
  const heir = document.getElementById(element.id);
  return heir?.value === element.value ? heir : null;
}

function giveFocus(element, { selectionStart, selectionEnd }) {
  element.focus({ preventScroll: true });
  // Only what is written in has a cursor, and that has to stay in sight.
  if (typeof selectionStart !== 'number') return;
  element.setSelectionRange(selectionStart, selectionEnd);
  element.scrollIntoView({ block: 'nearest' });
}

function draw() {
  const focused = document.activeElement;
  isRedrawing = drawnAddress === address;
  drawnAddress = address;
  try {
    withResources(() => updateChildren(document.getElementById('page'), [page()]));
  } finally {
    isRedrawing = false;
  }
  // What had the focus may have moved to another lane. When it is gone, the open panel takes the keys, else the view.
  if (document.activeElement === document.body && focused !== document.body) {
    const heir = heirOf(focused);
    const place = document.querySelector('.panel:not([inert])') ?? document.querySelector('main');
    if (heir) giveFocus(heir, focused);
    else place?.focus({ preventScroll: true });
  }
  for (const hook of afterDrawing.splice(0)) hook();
}

/** A function that has `work` done when `schedule` says so: once, however often it is called until then. */
function batched(schedule, work) {
  let due = false;
  return () => {
    if (due) return;
    due = true;
    schedule(() => {
      due = false;
      work();
    });
  };
}

const redraw = batched(queueMicrotask, draw);

/** Whether keys belong to the element. */
const isTextField = (element) =>
  element instanceof Element &&
  element.matches('input:not([type=checkbox], [type=radio], [type=file]), textarea, select');
const isWritable = (element) => isTextField(element) && !element.matches('select');

/**
 * Whether the person has a text field to write in, or had one when it left the page. Only she ends that: with a click,
 * Tab, Escape, the browser's Back, or by sending. Until then nothing takes the focus out of her field, and no letter is
 * a command.
 */
let isWriting = false;
/** Whether the key that is being pressed was meant for a field that has left the page. */
let isKeyStray = false;
for (const type of ['pointerdown', 'click'])
  addEventListener(type, ({ target }) => (isWriting = isWritable(target)), { capture: true });
addEventListener('focusin', ({ target }) => (isWriting ||= isWritable(target)), { capture: true });

function followWriting({ key, target, ctrlKey, metaKey, isComposing }) {
  const inField = isTextField(target);
  isKeyStray = isWriting && !inField;
  const sends = key === 'Enter' && !isComposing && (ctrlKey || metaKey || !target.matches('textarea'));
  if (['Tab', 'Escape'].includes(key) || (inField && sends)) isWriting = false;
  // The letters of a choice are typed, too.
  else if (isWritable(target) || (inField && key.length === 1)) isWriting = true;
}

addEventListener('keydown', followWriting, { capture: true });
addEventListener('hashchange', () =>
  afterDrawing.push(() => (isWriting = isWritable(document.activeElement))),
);

/** The focus for what arrives, or has become ready. */
function offerFocus(element, options) {
  if (!isWriting || !isWritable(document.activeElement)) element?.focus(options);
}

/** Gives the focus to the element of that id, once the next drawing has made it. */
function focusOn(id) {
  afterDrawing.push(() => offerFocus(document.getElementById(id)));
  redraw();
}
