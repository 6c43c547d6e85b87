// The frame around all views, the keys that work everywhere, and the start.

/** The first is the one without a name in the address. `also` is what else a person may look for there, or `tabs`. */
const VIEWS = [
  { name: 'board', title: 'Board', icon: 'board', view: boardView, count: () => waitingItems().length },
  { name: 'plan', title: 'Plan', icon: 'plan', view: planView, also: 'requirement proposal' },
  { name: 'agent', title: 'Agent', icon: 'agent', view: agentView, also: 'requests jobs terminal' },
  { name: 'knowledge', title: 'Knowledge', icon: 'book', view: knowledgeView, tabs: KNOWLEDGE_TABS },
  { name: 'releases', title: 'Releases', icon: 'tag', view: releasesView, also: 'notes guide publish' },
  { name: 'settings', title: 'Settings', icon: 'settings', view: settingsView, tabs: SETTINGS_TABS },
];
const TICK_MS = 250;

/** A column of blocks, for the views that are read from top to bottom. */
function sheet(...children) {
  return h('div.sheet.scroller', h('div.parts', children));
}

function lostServerLine() {
  return serverLost && h('p.lost', { role: 'alert' }, icon('busy'), h('span', PROGRAM_STOPPED));
}

async function showDashboards(agreement) {
  const { url, programs, agree } = await post('site', agreement);
  if (programs) return askAboutPrograms(programs, () => showDashboards({ agree }));
  // After a long wait the browser no longer counts the new tab as the person's wish.
  const tab = window.open(url);
  if (tab) tab.opener = null;
  else
    toast('The dashboards are ready', {
      action: { label: 'Open', run: () => window.open(url, '_blank', 'noopener') },
    });
}

function askAboutPrograms(files, work) {
  openDialog({
    title: 'The dashboards of this hub run programs that came with it',
    text: 'On this machine they can do whatever you can. Let them run if you know who wrote them.',
    fields: () =>
      h(
        'ul',
        files.map((file) => h('li', file)),
      ),
    submit: 'Run them',
    danger: true,
    work,
  });
}

async function openDashboards() {
  const form = keptForm('site');
  if (form.busy) return;
  form.busy = true;
  try {
    await showDashboards();
  } finally {
    form.busy = false;
  }
}

const dashboardsButton = () =>
  h(
    'button.place.apart',
    { type: 'button', onclick: openDashboards, title: 'Dashboards' },
    icon('chart'),
    h('span', 'Dashboards'),
    icon(keptForm('site').busy ? 'busy' : 'outside'),
  );

function rail(current) {
  const hubs = () => [
    (served('/api/hubs', { every: POLL_MS.seldom }).data?.hubs ?? []).map(({ guid, name, path }) => ({
      label: name || baseName(path),
      checked: guid === HUB,
      run: () => location.assign(hubUrl(guid)),
    })),
    { label: 'All hubs', icon: 'list', run: () => location.assign('/') },
    { label: 'New hub…', icon: 'plus', run: () => location.assign('/#view=new') },
  ];
  const place = (entry) => {
    const count = entry.count?.();
    return h(
      'a.place',
      {
        href: entry === VIEWS[0] ? '#' : `#view=${entry.name}`,
        'aria-current': entry === current && 'page',
        title: entry.title,
      },
      icon(entry.icon),
      h('span', entry.title),
      count > 0 && h('span.count', { title: 'Waiting for you' }, numberText(count)),
    );
  };
  return h(
    'nav.rail',
    { 'aria-label': 'Views' },
    h(
      'button.brand',
      { type: 'button', 'aria-label': `Hub: ${hub.project.name}`, ...opensMenu(hubs) },
      h('img', { src: '/assets/icons/mark.svg', alt: '' }),
      h('strong', hub.project.name),
      icon('down'),
    ),
    VIEWS.map(place),
    dashboardsButton(),
    h('span.grows'),
    unsharedLine(),
    h(
      'button.place.keys',
      { type: 'button', onclick: showKeys, title: 'Keys' },
      icon('keys'),
      h('span', 'Keys'),
      keyCap('?'),
    ),
  );
}

function nameDialog() {
  askFor({
    title: 'Who are you?',
    text: 'The history of a card names who changed it. This browser remembers the name.',
    label: 'Your name',
    value: actor(),
    submit: 'Save',
    work: (name) => prefer('actor', name.trim()),
  });
}

/** What arrives by itself stands here, and nothing else ever does. */
function arrivals({ refusal }) {
  const stale = refusal && `What you see may be out of date: ${refusal.message}`;
  return h(
    'div.arrivals',
    serverLost
      ? lostServerLine()
      : stale
        ? h('p.lost', { role: 'alert', title: stale }, icon('warning'), h('span', stale))
        : toastList(),
    agentLine(),
  );
}

function topBar(current, board) {
  return h(
    'header.bar',
    h('h1', current.title),
    searchField(),
    arrivals(board),
    newNodeButton(),
    newCardButton(),
    shortButton('Chat', toggleChat, {
      id: 'chat-button',
      icon: isRunning(currentChat()) ? 'busy' : 'chat',
      kind: chatOpen ? 'chosen' : 'quiet',
      'aria-expanded': chatOpen,
    }),
    button([avatar(actor() || '?'), h('span.wide-only', actor())], nameDialog, {
      kind: 'quiet',
      'aria-label': `Your name: ${actor()}`,
    }),
  );
}

/** For whoever goes with Tab: past the rail, the bar and the filters. */
function skipButton() {
  const skip = () => {
    const [card] = document.querySelectorAll(':is(.tile, .outline .row) .title:is(a, button)');
    (card ?? document.querySelector('main :is(a, button, input, textarea)'))?.focus();
  };
  return h(
    'button.button.skip',
    { type: 'button', 'data-kind': 'primary', onclick: skip },
    'Skip to the content',
  );
}

/** "(5) TS-16 · Toolshed": what waits is told to a person who looks elsewhere. */
function tabTitle(current) {
  if (openQuestions().some(({ expired }) => !expired)) return `The agent asks · ${hub.project.name}`;
  const waiting = waitingItems().length;
  const place = cardOf(address.card)?.key ?? (current !== VIEWS[0] && current.title);
  return `${waiting ? `(${waiting}) ` : ''}${dotted(place, hub.project.name)}`;
}

function hubPage() {
  const board = served('board');
  if (!board.data) {
    return h(
      'div.home',
      lostServerLine(),
      h(
        'main.view',
        board.refusal
          ? emptyState(
              'warning',
              'This hub cannot be opened',
              capital(board.refusal.message),
              h('a.button', { href: '/' }, 'All hubs'),
            )
          : loaded(board),
      ),
    );
  }
  hub = derived('hub', [board.data], () => indexBoard(board.data));
  openLinkedDecision();
  noticeEndedJobs();
  uncoverView();
  const current = VIEWS.find(({ name }) => name === address.view) ?? VIEWS[0];
  document.title = tabTitle(current);
  return h(
    'div.frame',
    skipButton(),
    rail(current),
    h(
      'div.middle',
      topBar(current, board),
      h(
        'div.below',
        h(
          'div.work',
          h('main.view', { key: current.name, tabindex: -1 }, current.view()),
          address.card && cardPanel(),
          address.ask && questionPanel(),
        ),
        chatOpen && chatDrawer(),
      ),
    ),
  );
}

function page() {
  return h('div', HUB ? hubPage() : [hubsPage(), toastList()], overlayLayer());
}

// Before the page's own handlers, whose drawing may take the target out of the page.
addEventListener('keydown', onKey, { capture: true });
addEventListener('keydown', leaveField);
addEventListener('hashchange', () => {
  const closed = document.activeElement.closest('.panel') && cardOf(address.card);
  address = readAddress();
  if (closed && !address.card) focusOn(`card-${closed.key}`);
  redraw();
});
addEventListener('resize', redraw);
addEventListener('beforeunload', (event) => {
  if (hasUnsavedText()) event.preventDefault();
});
document.addEventListener('visibilitychange', () => document.hidden || refresh());
setInterval(poll, TICK_MS);
redraw();
