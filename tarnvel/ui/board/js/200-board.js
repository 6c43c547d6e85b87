// The board: what waits for the person, and below it the work, in lanes or as a list.

/**
 * Name in the address → its label, what a card has of it, whether it may have nothing, and the order of its
 * values where that is not the alphabet's.
 */
const FILTERS = {
  section: {
    label: 'Section',
    of: (card) => [card.section],
    title: (name) => sectionOf(name)?.title ?? name,
    order: () => hub.sections.map(({ name }) => name),
  },
  assignee: { label: 'Assignee', of: (card) => [card.assignee], optional: true },
  label: { label: 'Label', of: (card) => card.labels, optional: true },
  priority: { label: 'Priority', of: (card) => [card.priority], optional: true, order: () => hub.priorities },
  type: { label: 'Task type', of: (card) => [card.issueType] },
  status: {
    label: 'Status',
    of: (card) => [card.statusName],
    order: () => hub.statuses.map(({ name }) => name),
  },
};
const LAYOUTS = [
  ['lanes', 'Lanes', 'board'],
  ['list', 'List', 'list'],
];

const activeFilters = () => Object.keys(FILTERS).filter((name) => address[name]);
const isFiltered = () => Boolean(address.q) || activeFilters().length > 0;
const clearFilters = () => go(Object.fromEntries(['q', ...Object.keys(FILTERS)].map((name) => [name, ''])));

/** The work cards that pass the filters. */
function filteredCards() {
  const texts = derived('search texts', [hub], () =>
    hub.work.map((card) =>
      [card.key, card.task, hub.storyOf.get(card.key)?.title, card.assignee, ...card.labels]
        .join(' ')
        .toLowerCase(),
    ),
  );
  return derived('filtered', [hub, address.q, ...Object.keys(FILTERS).map((name) => address[name])], () => {
    const words = address.q?.toLowerCase().split(/\s+/) ?? [];
    const filters = activeFilters();
    return hub.work.filter(
      (card, i) =>
        words.every((word) => texts[i].includes(word)) &&
        filters.every((name) => FILTERS[name].of(card).includes(address[name])),
    );
  });
}

/** The set of values that cards have for a filter; the search ends when it has found `enough`. */
function filterValues(name, enough = Infinity) {
  return derived(`values of ${name} ${enough}`, [hub], () => {
    const used = new Set();
    for (const card of hub.work) {
      for (const value of FILTERS[name].of(card)) if (value) used.add(value);
      if (used.size >= enough) break;
    }
    return used;
  });
}

function filterButton(name) {
  const { label, title = (value) => value, order = () => [], optional } = FILTERS[name];
  const chosen = address[name];
  const worthChoosing = optional ? 1 : 2;
  if (!chosen && filterValues(name, worthChoosing).size < worthChoosing) return null;
  const entry = (text, value) => ({
    label: text,
    checked: (chosen ?? '') === value,
    run: () => go({ [name]: value }),
  });
  const inOrder = (used) =>
    unique([...order().filter((value) => used.has(value)), ...[...used].sort((a, b) => a.localeCompare(b))]);
  return button([chosen ? `${label}: ${title(chosen)}` : label, icon('down')], null, {
    key: name,
    kind: chosen ? 'chosen' : 'quiet',
    ...opensMenu(() => [
      entry('Any', ''),
      inOrder(filterValues(name)).map((value) => entry(title(value), value)),
    ]),
  });
}

/** What only the person can decide, the most pressing first. */
function waitingItems() {
  const plan = proposedPlan();
  const breakdown = proposedBreakdown();
  return derived('waiting', [hub, plan, breakdown, hubJobs()], () => {
    const of = (cards, picture, reason) =>
      cards.map((card) => ({ picture, reason, title: card.task, to: { card: card.key } }));
    return [
      of(hub.cards.filter(scopeChanged), 'warning', 'Request changed'),
      of([cardOf(breakdown?.key)].filter(Boolean), 'agent', 'Cards proposed'),
      plan
        ? {
            picture: 'agent',
            reason: 'Plan proposed',
            title: 'Approve it, or change it first',
            to: { view: 'plan' },
          }
        : [],
      of(
        hub.work.filter((card) => card.bucket === 'totest'),
        'totest',
        'Ready for review',
      ),
      of(
        hub.work.filter((card) => isDraft(card) && card.bucket === 'todo'),
        'draft',
        'Draft to confirm',
      ),
      of(hub.cards.filter(awaitsPlanning), 'story', 'Not planned yet'),
    ].flat();
  });
}

const WAITING_SHOWN = 4;

function waitingTile({ picture, reason, title, to }, onclick) {
  return h(
    'a.waits',
    { key: to.card ?? to.view, href: linkTo(to), onclick },
    icon(picture),
    h('span.reason', reason, to.card && h('span.key', to.card)),
    h('strong', title),
  );
}

function waitingStrip() {
  const items = waitingItems();
  const showAll = () =>
    openDialog({
      title: 'Waiting for you',
      fields: (form, close) =>
        h(
          'div.waiting-list',
          longList('waiting', waitingItems(), 62, (item) => waitingTile(item, close)),
        ),
    });
  return h(
    'section.waiting',
    { 'aria-label': 'Waiting for you' },
    h(
      'header',
      h('h2', items.length ? 'Waiting for you' : 'Nothing waits for you'),
      items.length ? h('span.count', numberText(items.length)) : icon('check'),
      items.length > WAITING_SHOWN && button('Show all', showAll, { kind: 'quiet' }),
    ),
    items.length > 0 &&
      h(
        'div.tiles',
        items.slice(0, WAITING_SHOWN).map((item) => waitingTile(item)),
      ),
  );
}

/** Labels, priority, due date and what blocks the card. */
function cardMarks(card) {
  const blockers = blockersOf(card);
  const open = card.bucket !== 'done';
  const pressing =
    open && hub.priorities.slice(0, Math.ceil(hub.priorities.length / 2)).includes(card.priority);
  return [
    isShadowed(card) && badge('Key used twice', 'danger', 'warning'),
    card.priority && badge(card.priority, pressing ? 'warning' : null, 'flag'),
    blockers.length > 0 &&
      badge(
        `Needs ${blockers.slice(0, 2).join(', ')}${blockers.length > 2 ? ` +${blockers.length - 2}` : ''}`,
        null,
        'lock',
      ),
    open && card.deadline && badge(card.deadline, card.deadline < hub.today ? 'danger' : null, 'calendar'),
    card.labels.map((label) => h('span.label', label)),
  ]
    .flat()
    .filter(Boolean);
}

function cardHours(card) {
  if (!isTimed() || card.unscheduled || !card.estimated) return null;
  const title = dotted(`${hoursText(card.est)} estimated`, card.spent && `${hoursText(card.spent)} spent`);
  return h('span.hours', { title }, hoursText(card.est));
}

function cardMenuButton(card) {
  if (isShadowed(card)) return null;
  return moreButton(
    `Actions for ${card.key}`,
    () => [nextStatuses(card).length > 0 && ['Move to', ...moveEntries(card)], 'More', cardEntries(card)],
    { id: `actions-${card.key}` },
  );
}

const cardTitleLink = (card) =>
  h(
    'a.title',
    { id: `card-${card.key}`, href: cardLink(card.key), draggable: 'false' },
    card.task || card.key,
  );

let draggedKey = null;
let laneUnderDrag = null;

function endDrag() {
  draggedKey = laneUnderDrag = null;
  redraw();
}

// A tile that a poll takes out of its lane meanwhile is not told that the drag has ended.
addEventListener('pointermove', ({ buttons }) => draggedKey && !buttons && endDrag());

function cardTile(card) {
  const unusualStatus = card.statusName && !hub.statuses.some((status) => status.name === card.statusName);
  const marks = [...(unusualStatus ? [badge(card.statusName)] : []), ...cardMarks(card)];
  const story = hub.storyOf.get(card.key);
  const begun = card.progress > 0 && card.bucket !== 'done';
  return h(
    'article.tile',
    {
      key: card.path,
      draggable: String(!isShadowed(card)),
      'data-open': card === cardOf(address.card),
      'data-dragged': card === cardOf(draggedKey),
      ondragstart({ dataTransfer }) {
        dataTransfer.setData('text/plain', card.key);
        dataTransfer.effectAllowed = 'move';
        draggedKey = card.key;
      },
      ondragend: endDrag,
    },
    h('div.top', h('span.key', card.key), h('span.story', story?.id && story.title), cardHours(card)),
    cardTitleLink(card),
    marks.length > 0 && h('div.marks', marks),
    (card.assignee || begun) &&
      h(
        'div.foot',
        card.assignee &&
          h('span.who', avatar(card.assignee), h('span', { 'aria-hidden': true }, card.assignee)),
        begun && meter(card.progress),
      ),
    cardMenuButton(card),
  );
}

/** A card of a type with statuses of its own, or with an unknown status, stands in the first lane of its stage. */
function laneOf(card) {
  const move = !isShadowed(card) && pendingMoves.get(card.key);
  const [name, stage] = move ? [move.name, move.stage] : [card.statusName, card.bucket];
  return nearestStatus(hub.statuses, name, stage) ?? hub.statuses[0];
}

function lastFinishedFirst(a, b) {
  const [one, other] = [a.finish ?? '', b.finish ?? ''];
  return one === other ? 0 : one < other ? 1 : -1;
}

function cardsByLane() {
  const all = derived('all lanes', [hub, pendingMoves], () => {
    const lanes = groupBy(hub.work, laneOf);
    for (const [{ stage }, inLane] of lanes) if (stage === 'done') inLane.sort(lastFinishedFirst);
    return lanes;
  });
  const cards = filteredCards();
  return derived('lanes', [all, cards], () => {
    const shown = new Set(cards);
    return new Map([...all].map(([status, inLane]) => [status, inLane.filter((card) => shown.has(card))]));
  });
}

function lane(status, cards) {
  const draggedCard = cardOf(draggedKey);
  const target = draggedCard && nearestStatus(workflowOf(draggedCard).statuses, status.name, status.stage);
  const takes = target && laneOf(draggedCard) !== status;
  const hover = (event) => {
    laneUnderDrag = takes ? status.name : null;
    if (takes) event.preventDefault();
  };
  const count = numberText(cards.length);
  return h(
    'section.lane',
    {
      key: status.name,
      'aria-label': status.name,
      'data-over': laneUnderDrag === status.name,
      'data-closed': Boolean(takes) && !nextStatuses(draggedCard).includes(target),
      ondragenter: hover,
      ondragover: hover,
      ondrop(event) {
        event.preventDefault();
        endDrag();
        return takes && moveCard(draggedCard, target);
      },
    },
    h(
      'header',
      icon(status.stage),
      h('h2', status.name),
      cards.length > status.wip
        ? badge(`${count} of at most ${status.wip}`, 'warning')
        : h('span.faint', status.wip ? `${count} of ${status.wip}` : count),
    ),
    h('div.cards', longList(`lane ${status.name}`, cards, 110, cardTile)),
  );
}

/** A card on one line, for lists. */
function cardRow(card, depth = 0) {
  return h(
    'div.row.card-row',
    { key: card.path, style: `--depth: ${depth}`, 'data-open': card === cardOf(address.card) },
    h(
      'span.stage',
      { role: 'img', 'aria-label': card.statusName, title: card.statusName },
      icon(cardIcon(card)),
    ),
    h('span.key', card.key),
    cardTitleLink(card),
    h('span.marks', cardMarks(card)),
    h('span.status.faint', card.statusName),
    h('span.hours-cell', cardHours(card)),
    h('span.who', card.assignee && avatar(card.assignee)),
    cardMenuButton(card),
  );
}

function boardList() {
  const cards = filteredCards();
  const rows = derived('list rows', [cards], () => {
    const shown = new Set(cards);
    return hub.sections.flatMap((section) => outlineRows(section, { shown }));
  });
  return h('div.outline.scroller', longList('board list', rows, 38, outlineRow));
}

/** Files that are no cards, and what the configuration warns of. */
function troubleButton() {
  const twins = derived('shadowed', [hub], () => hub.cards.filter(isShadowed));
  const count = hub.skipped.length + twins.length + hub.warnings.length;
  const show = () =>
    openDialog({
      title: 'Things to look into',
      text: 'These do not stop the board, but somebody should mend them in the hub’s files.',
      wide: true,
      fields: () => [
        hub.skipped.map(({ path, reason }) =>
          note('warning', h('strong', path), h('p', `Not shown: ${reason}`)),
        ),
        twins.map(({ path, key }) =>
          note('warning', h('strong', path), h('p', `Its key ${key} is also that of ${cardOf(key)?.path}.`)),
        ),
        hub.warnings.map((warning) => note('warning', warning)),
      ],
    });
  return count > 0 && button(counted(count, 'warning'), show, { icon: 'warning', kind: 'quiet' });
}

function boardTotals() {
  const cards = filteredCards();
  const stats = derived('totals', [cards], () => {
    const done = cards.filter((card) => card.bucket === 'done').length;
    const left = cards.reduce((sum, card) => sum + (card.unscheduled ? 0 : card.remaining), 0);
    return { total: cards.length, done, est_left: left, pct: Math.round((100 * done) / cards.length) };
  });
  return progressOf(stats);
}

function boardView() {
  if (!hub.cards.length) {
    return [
      troubleButton(),
      emptyState(
        'board',
        'No cards yet',
        'Say what you need in your own words. The agent can plan the cards for it, and you decide what is built.',
        newNodeButton('primary'),
        button('Plan the whole project', () => go({ view: 'plan' }), { icon: 'plan' }),
      ),
    ];
  }
  const lanes = () =>
    h(
      'div.lanes',
      hub.statuses.map((status) => lane(status, cardsByLane().get(status) ?? [])),
    );
  const nothing = isFiltered() && !filteredCards().length;
  // Stories and epics stand in no lane.
  const named = cardOf(address.q?.trim());
  return [
    waitingStrip(),
    h(
      'div.toolbar',
      tabs('layout', LAYOUTS),
      h(
        'div.filters',
        Object.keys(FILTERS).map(filterButton),
        isFiltered() && button('Clear', clearFilters, { kind: 'quiet', icon: 'close' }),
      ),
      troubleButton(),
      hub.deadline && h('span.due.faint', icon('calendar'), `Due ${hub.deadline}`),
      boardTotals(),
    ),
    nothing &&
      emptyState(
        'search',
        'No card matches',
        'Try other words, or take a filter away.',
        named && button(`Open ${named.key}`, () => openCard(named.key), { kind: 'primary' }),
        button('Clear the filters', clearFilters),
      ),
    !nothing && (chosenTab('layout', LAYOUTS) === 'list' ? boardList() : lanes()),
  ];
}
