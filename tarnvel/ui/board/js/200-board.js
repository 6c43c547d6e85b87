// The board: what waits for the person, and below it the work, in lanes or as a list.

/**
 * Name in the address → its label, what a card has of it, whether it may have nothing, the order of its values where
 * that is not the alphabet's, and whether they are people.
 */
const FILTERS = {
  section: {
    label: 'Section',
    of: (card) => [card.section],
    title: (name) => sectionOf(name)?.title ?? name,
    order: () => hub.sections.map(({ name }) => name),
  },
  assignee: {
    label: 'Assignee',
    of: (card) => [card.assignee],
    optional: true,
    order: peopleChoices,
    faces: true,
  },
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
  const { label, title = (value) => value, order = () => [], optional, faces } = FILTERS[name];
  const chosen = address[name];
  const worthChoosing = optional ? 1 : 2;
  if (!chosen && filterValues(name, worthChoosing).size < worthChoosing) return null;
  const entry = (text, value) => ({
    label: text,
    face: faces && value,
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

const isOverdue = (card) => card.bucket !== 'done' && card.deadline && card.deadline < hub.today;
/** Of the priorities, the upper half is worth a colour. */
const isPressing = (card) =>
  card.bucket !== 'done' &&
  hub.priorities.slice(0, Math.ceil(hub.priorities.length / 2)).includes(card.priority);

/** Labels, priority, due date and what blocks the card. */
function cardMarks(card) {
  const blockers = blockersOf(card);
  return [
    isShadowed(card) && badge('Key used twice', 'danger', 'warning'),
    card.priority && badge(card.priority, isPressing(card) ? 'warning' : null, 'flag'),
    card.bucket !== 'done' &&
      card.deadline &&
      badge(
        isOverdue(card) ? `Was due ${dayText(card.deadline, hub.today)}` : dayText(card.deadline, hub.today),
        isOverdue(card) ? 'danger' : null,
        'calendar',
      ),
    blockers.length > 0 &&
      badge(
        `Needs ${blockers.slice(0, 2).join(', ')}${blockers.length > 2 ? ` +${blockers.length - 2}` : ''}`,
        null,
        'lock',
      ),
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

const MOVE_SHOWN_MS = 2000;

/** The keys of the cards that have just come to another lane: these can be followed with the eye. */
function movedCards() {
  const seen = keep('seen lanes', () => ({ lanes: new Map(), moved: new Set(), at: 0 }));
  derived('moved cards', [lanesOfCards()], () => {
    const before = seen.lanes;
    seen.lanes = new Map();
    const moved = new Set();
    for (const [{ key }, { name }] of lanesOfCards()) {
      seen.lanes.set(key, name);
      if (before.size && (before.get(key) ?? name) !== name) moved.add(key);
    }
    if (moved.size) Object.assign(seen, { moved, at: performance.now() });
  });
  return performance.now() - seen.at < MOVE_SHOWN_MS ? seen.moved : NONE_MOVED;
}
const NONE_MOVED = new Set();

function cardTile(card) {
  const unusualStatus = card.statusName && !hub.statuses.some((status) => status.name === card.statusName);
  const marks = [...(unusualStatus ? [badge(card.statusName)] : []), ...cardMarks(card)];
  const story = hub.storyOf.get(card.key);
  const job = workOn(card.key);
  return h(
    'article.tile',
    {
      key: card.path,
      draggable: String(!isShadowed(card)),
      'data-open': card === cardOf(address.card),
      'data-dragged': card === cardOf(draggedKey),
      'data-moved': movedCards().has(card.key),
      'data-worked': Boolean(job),
      ondragstart({ dataTransfer }) {
        dataTransfer.setData('text/plain', card.key);
        dataTransfer.effectAllowed = 'move';
        draggedKey = card.key;
      },
      ondragend: endDrag,
    },
    h(
      'div.top',
      h('span.key', card.key),
      h('span.story', story?.id && story.title),
      card.assignee && avatar(card.assignee),
    ),
    cardTitleLink(card),
    marks.length > 0 && h('div.marks', marks),
    job && workMark(job),
    cardMenuButton(card),
  );
}

/** A card of a type with statuses of its own, or with an unknown status, stands in the first lane of its stage. */
function laneOf(card) {
  const move = !isShadowed(card) && pendingMoves.get(card.key);
  const [name, stage] = move ? [move.name, move.stage] : [card.statusName, card.bucket];
  return nearestStatus(hub.statuses, name, stage) ?? hub.statuses[0];
}

const lanesOfCards = () =>
  derived('lanes of cards', [hub, pendingMoves], () => new Map(hub.work.map((card) => [card, laneOf(card)])));

function lastFinishedFirst(a, b) {
  const [one, other] = [a.finish ?? '', b.finish ?? ''];
  return one === other ? 0 : one < other ? 1 : -1;
}

/** The overdue and the urgent stand first, blocked or not, and of the rest the blocked last. */
function urgencyOf(card) {
  if (isOverdue(card)) return -1;
  if (isPressing(card)) return hub.priorities.indexOf(card.priority);
  return hub.priorities.length + (blockersOf(card).length ? 1 : 0);
}

function cardsByLane() {
  const all = derived('all lanes', [hub, pendingMoves], () => {
    const laneOfEach = lanesOfCards();
    const lanes = groupBy(hub.work, (card) => laneOfEach.get(card));
    for (const [{ stage }, inLane] of lanes) {
      if (stage === 'done') inLane.sort(lastFinishedFirst);
      else {
        const urgency = new Map(inLane.map((card) => [card, urgencyOf(card)]));
        inLane.sort((a, b) => urgency.get(a) - urgency.get(b));
      }
    }
    return lanes;
  });
  const cards = filteredCards();
  return derived('lanes', [all, cards], () => {
    const shown = new Set(cards);
    return new Map([...all].map(([status, inLane]) => [status, inLane.filter((card) => shown.has(card))]));
  });
}

/** Finished work is folded, unless it is all that was looked for. */
const showsFinishedLanes = () =>
  preference('finished') === 'open' ||
  (isFiltered() && filteredCards().every(({ bucket }) => bucket === 'done'));

function lane(status, cards) {
  const draggedCard = cardOf(draggedKey);
  const target = draggedCard && nearestStatus(workflowOf(draggedCard).statuses, status.name, status.stage);
  const takes = target && laneOf(draggedCard) !== status;
  const hover = (event) => {
    laneUnderDrag = takes ? status.name : null;
    if (takes) event.preventDefault();
  };
  const count = numberText(cards.length);
  const finished = status.stage === 'done';
  const folded = finished && !showsFinishedLanes();
  const fold = () => prefer('finished', folded ? 'open' : '');
  const title = [icon(status.stage), h('h2', status.name)];
  return h(
    'section.lane',
    {
      key: status.name,
      'data-folded': folded,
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
      finished ? h('button.fold', { type: 'button', 'aria-expanded': !folded, onclick: fold }, title) : title,
      cards.length > status.wip
        ? badge(`${count} of at most ${status.wip}`, 'warning')
        : h('span.faint', status.wip ? `${count} of ${status.wip}` : count),
    ),
    !folded &&
      h('div.cards', keepsPlace(`lane ${status.name}`), longList(`lane ${status.name}`, cards, 96, cardTile)),
  );
}

/** A card on one line, for lists. */
function cardRow(card, depth = 0) {
  const job = workOn(card.key);
  return h(
    'div.row.card-row',
    {
      key: card.path,
      style: `--depth: ${depth}`,
      'data-open': card === cardOf(address.card),
      'data-moved': movedCards().has(card.key),
    },
    h(
      'span.stage',
      { role: 'img', 'aria-label': card.statusName, title: card.statusName },
      icon(cardIcon(card)),
    ),
    h('span.key', card.key),
    cardTitleLink(card),
    h('span.marks', job && workMark(job), cardMarks(card)),
    h('span.status.faint', card.statusName),
    h('span.hours-cell', cardHours(card)),
    h('span.who', card.assignee && avatar(card.assignee)),
    cardMenuButton(card),
  );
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
  if (showsFirstBoard()) return [troubleButton(), firstBoard()];
  const lanes = () =>
    h(
      'div.lanes',
      keepsPlace('lanes'),
      hub.statuses.map((status) => lane(status, cardsByLane().get(status) ?? [])),
    );
  const isList = chosenTab('layout', LAYOUTS) === 'list';
  const nothing = isFiltered() && !filteredCards().length;
  return [
    inboxStrip(),
    h(
      'div.toolbar',
      tabs('layout', LAYOUTS),
      h(
        'div.filters',
        Object.keys(FILTERS).map(filterButton),
        isFiltered() && button('Clear', clearFilters, { kind: 'quiet', icon: 'close' }),
        isList && finishedButton(),
      ),
      troubleButton(),
      hub.deadline && h('span.due.faint', icon('calendar'), `Due ${dayText(hub.deadline, hub.today)}`),
      boardTotals(),
      isList && outlineMenu(),
    ),
    nothing &&
      emptyState(
        'search',
        'No card matches',
        'Try other words, or take a filter away.',
        button('Clear the filters', clearFilters),
      ),
    !nothing && (isList ? outline() : lanes()),
  ];
}
