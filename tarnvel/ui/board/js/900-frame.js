// The frame around all views, the keys that work everywhere, and the start.

/** The first is the one without a name in the address. */
const VIEWS = [
  { name: 'board', title: 'Board', icon: 'board', view: boardView, count: () => waitingItems().length },
  { name: 'hierarchy', title: 'Hierarchy', icon: 'tree', view: hierarchyView },
  { name: 'plan', title: 'Plan', icon: 'plan', view: planView },
  { name: 'agent', title: 'Agent', icon: 'agent', view: agentView },
  { name: 'knowledge', title: 'Knowledge', icon: 'book', view: knowledgeView },
  { name: 'files', title: 'Files', icon: 'folder', view: filesView },
  { name: 'releases', title: 'Releases', icon: 'tag', view: releasesView },
  { name: 'settings', title: 'Settings', icon: 'settings', view: settingsView },
];
const TICK_MS = 250;

/** A column of blocks, for the views that are read from top to bottom. */
function sheet(...children) {
  return h('div.sheet.scroller', h('div.parts', children));
}

function lostServerLine() {
  return (
    serverLost &&
    h(
      'p.lost',
      { role: 'alert' },
      icon('busy'),
      'The board’s server does not answer. This page goes on by itself as soon as it is back.',
    )
  );
}

function dashboardsButton() {
  const form = keptForm('site');
  const open = async () => {
    if (form.busy) return;
    form.busy = true;
    try {
      const { url } = await post('site');
      // After a long wait the browser no longer counts the new tab as the person's wish.
      const tab = window.open(url);
      if (tab) tab.opener = null;
      else
        toast('The dashboards are ready', {
          action: { label: 'Open', run: () => window.open(url, '_blank', 'noopener') },
        });
    } finally {
      form.busy = false;
    }
  };
  return h(
    'button.place',
    { type: 'button', onclick: open },
    icon('chart'),
    h('span', 'Dashboards'),
    icon(form.busy ? 'busy' : 'outside'),
  );
}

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

function topBar(current) {
  const job = hubJobs().find(isRunning);
  const search = (q) => go({ q, view: '' }, { replace: current === VIEWS[0] });
  return h(
    'header.bar',
    h('h1', current.title),
    h(
      'label.search',
      icon('search'),
      control({ q: address.q }, 'q', {
        id: 'search',
        type: 'search',
        'aria-label': 'Filter cards',
        placeholder: 'Filter cards',
        changed: search,
      }),
      h('kbd', { 'aria-hidden': true }, '/'),
    ),
    h(
      'div.grows',
      job &&
        h(
          'button.running',
          { type: 'button', onclick: () => showJob(job), title: jobTitle(job) },
          icon('busy'),
          h('span.live', liveLine(job)),
          h('span.clock', jobTime(job)),
        ),
    ),
    newNodeButton(),
    button(h('span.wide-only', 'Chat'), toggleChat, {
      id: 'chat-button',
      icon: isRunning(currentChat()) ? 'busy' : 'chat',
      kind: chatOpen ? 'chosen' : 'quiet',
      'aria-label': 'Chat',
      'aria-expanded': chatOpen,
    }),
    button([avatar(actor() || '?'), h('span.wide-only', actor())], nameDialog, {
      kind: 'quiet',
      'aria-label': `Your name: ${actor()}`,
    }),
  );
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
  const current = VIEWS.find(({ name }) => name === address.view) ?? VIEWS[0];
  const questions = openQuestions();
  document.title = dotted(
    questions.length && 'Question',
    cardOf(address.card)?.key ?? current.title,
    hub.project.name,
  );
  return h(
    'div.frame',
    rail(current),
    h(
      'div.middle',
      topBar(current),
      lostServerLine(),
      board.refusal &&
        h(
          'p.lost',
          { role: 'alert' },
          icon('warning'),
          `What you see may be out of date: ${board.refusal.message}`,
        ),
      questions.length > 0 &&
        h('section.questions', { 'aria-label': 'Questions of the agent' }, questions.map(questionBox)),
      h('div.work', h('main.view', { key: current.name }, current.view()), address.card && cardPanel()),
    ),
    chatOpen && chatDrawer(),
  );
}

function page() {
  return h('div', HUB ? hubPage() : hubsPage(), overlayLayer());
}

function onKey(event) {
  if (!hub || event.ctrlKey || event.metaKey || event.altKey || event.target.closest('dialog')) return;
  const typing = event.target.matches('input:not([type=checkbox], [type=radio]), textarea, select');
  if (event.key === '/' && !typing) {
    event.preventDefault();
    focusOn('search');
  } else if (event.key === 'Escape') {
    if (event.target.closest('.chat')) toggleChat();
    else if (address.card && !typing) closeCard();
    else if (chatOpen && !typing) toggleChat();
  }
}

// Before the page's own handlers, whose drawing may take the target out of the page.
addEventListener('keydown', onKey, { capture: true });
addEventListener('hashchange', () => {
  address = readAddress();
  redraw();
});
addEventListener('resize', redraw);
addEventListener('beforeunload', (event) => {
  if (hasUnsavedText()) event.preventDefault();
});
document.addEventListener('visibilitychange', () => document.hidden || refresh());
setInterval(poll, TICK_MS);
redraw();
