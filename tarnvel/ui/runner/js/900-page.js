// The frame of the runner's page, and its start.

/** The first is the one without a name in the address. */
const VIEWS = [
  ['status', 'Status', statusView],
  ['settings', 'Settings', settingsView],
  ['activity', 'Activity', activityView],
];

function viewTab([name, title], index) {
  const view = index ? name : '';
  // A browser closes only a window whose history has one entry.
  const show = (event) => {
    event.preventDefault();
    go({ view }, { replace: true });
    if (name === 'activity') readLog().catch(() => {}); // The next poll tells what is wrong.
  };
  return h(
    'a',
    { href: linkTo({ view }), onclick: show, 'aria-current': (address.view ?? '') === view },
    title,
  );
}

function page() {
  const [name, , view] = VIEWS.find(([known]) => known === address.view) ?? VIEWS[0];
  return h(
    'div.runner',
    state &&
      !ended &&
      h(
        'header',
        h('h1.brand', h('img', { src: '/logo.png', alt: '', width: 22, height: 22 }), 'Dovrask runner'),
        h('nav.tabs', { 'aria-label': 'Views' }, VIEWS.map(viewTab)),
        commandButton('Quit', 'quit', {}, { kind: 'quiet' }),
      ),
    h('main.scroller', { key: name }, h('div.parts', absence ? headline(absence) : state && view())),
    toastList(),
    overlayLayer(),
  );
}

addEventListener('pagehide', sayGoodbye);

async function follow() {
  for (;;) {
    // A page that was to move to its own window may have to stay.
    if (!ended) await pollState();
    await new Promise((resolve) => setTimeout(resolve, STATE_MS));
  }
}

// Inside another site's frame the page stays empty: there it could be made to take clicks meant for something else.
if (window.top === window) {
  redraw();
  follow();
}
