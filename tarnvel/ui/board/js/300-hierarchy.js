// The board's list: sections, epics, stories and their cards, which fold at every level.

/** In a smaller hub all is open at first, in a larger one the first section with work. */
const SMALL_HUB = 60;

/** What the person has opened ("+") or closed ("-") in this hub; it outlasts the page. */
const FOLDS = `folds.${HUB}`;
const foldsOf = () =>
  derived('folds', [preference(FOLDS)], () => {
    const entries = preference(FOLDS).split('\n').filter(Boolean);
    return new Map(entries.map((entry) => [entry.slice(1), entry[0] === '+']));
  });
const setFolds = (folds) =>
  prefer(FOLDS, [...folds].map(([id, open]) => `${open ? '+' : '-'}${id}`).join('\n'));
const flipFold = ({ fold, open }) => setFolds(new Map(foldsOf()).set(fold, !open));

const isFinished = ({ total, done }) => total > 0 && done === total;
const showsFinished = () => Boolean(address.finished || address.status);

/** The rows below a section: { group | card, depth, fold, open }. Only the cards that are `shown`, and what holds them. */
function rowsBelow(section, { shown, isOpen, filtered }) {
  const { stories, epics } = section.tree;
  const storyRows = (story, depth) => {
    const cards = workByStory()
      .get(story)
      .filter((card) => shown.has(card));
    const done = isFinished(story.stats);
    if (!cards.length && (filtered || (done && !showsFinished()))) return [];
    const fold = cards.length > 0 && `${section.name}/${story.id}`;
    const open = fold && isOpen(fold, hub.work.length <= SMALL_HUB);
    const below = open ? cards.map((card) => ({ card, depth: depth + 1 })) : [];
    // Cards without a story need no row above them.
    return story.id || story.key
      ? [{ section, group: story, depth, fold, open }, ...below]
      : cards.map((card) => ({ card, depth }));
  };
  const byEpic = groupBy(stories, (story) => story.epic);
  const epicRows = (epic) => {
    const inside = (byEpic.get(epic.id) ?? []).flatMap((story) => storyRows(story, 1));
    if (!inside.length && (filtered || (isFinished(epic.stats) && !showsFinished()))) return [];
    const fold = inside.length > 0 && `${section.name}/epic ${epic.id}`;
    const open = fold && isOpen(fold, true);
    return [{ section, group: epic, depth: 0, fold, open }, ...(open ? inside : [])];
  };
  const loose = stories.filter((story) => !epics.some((epic) => epic.id === story.epic));
  return [...epics.flatMap(epicRows), ...loose.flatMap((story) => storyRows(story, 0))];
}

/** All rows of the list. Finished sections come last, behind one row. */
function outlineRows() {
  const cards = filteredCards();
  const filtered = isFiltered();
  return derived('outline', [cards, foldsOf(), address.finished, address.status, filtered], () => {
    const shown = new Set(
      filtered || showsFinished() ? cards : cards.filter(({ bucket }) => bucket !== 'done'),
    );
    const folds = foldsOf();
    const isOpen = (id, usual) => filtered || (folds.get(id) ?? usual);
    const [finished, current] = [true, false].map((done) =>
      hub.sections.filter(({ stats }) => isFinished(stats) === done),
    );
    const sectionRows = (section) => {
      const below = rowsBelow(section, { shown, isOpen, filtered });
      if (!below.length && filtered) return [];
      const open = isOpen(section.name, hub.work.length <= SMALL_HUB || section === current[0]);
      return [{ section, fold: section.name, open }, ...(open ? below : [])];
    };
    const rows = current.flatMap(sectionRows);
    if (!finished.length) return rows;
    if (filtered) return [...rows, ...finished.flatMap(sectionRows)];
    const fold = '/finished';
    const open = isOpen(fold, false);
    return [
      ...rows,
      { finished: finished.length, fold, open },
      ...(open ? finished.flatMap(sectionRows) : []),
    ];
  });
}

const foldButton = (row, label) =>
  iconButton(row.open ? 'down' : 'right', label, () => flipFold(row), {
    'aria-expanded': row.open,
    'data-fold': true,
  });

function sectionRow(row) {
  const { section } = row;
  const waiting = section.cards.filter((card) => !card.node && card.bucket === 'totest').length;
  const entries = () => [
    hub.hierarchy.toReversed().map(({ type, label }) => ({
      label: `New ${label.toLowerCase()}…`,
      icon: tierIcon(type),
      run: () => newNodeDialog({ type, section: section.name }),
    })),
    { label: 'Add cards from a text…', icon: 'agent', run: () => addToSectionDialog(section) },
    { label: 'Rename…', icon: 'edit', run: () => renameSectionDialog(section) },
  ];
  return h(
    'div.row.section-row',
    { key: section.name },
    h(
      'button.title',
      { type: 'button', 'aria-expanded': row.open, onclick: () => flipFold(row) },
      icon(row.open ? 'down' : 'right'),
      h('h2', withoutEmoji(section.title)),
    ),
    h(
      'span.marks',
      waiting > 0 && h('span.faint', `${counted(waiting, 'card waits', 'cards wait')} for your review`),
    ),
    progressOf(section.stats),
    moreButton(`Actions for ${withoutEmoji(section.title)}`, entries),
  );
}

function groupRow(row) {
  const { section, group, depth } = row;
  const node = cardOf(group.key);
  const job = node && workOn(node.key);
  const { totest, revise } = group.stats;
  const concerns = dotted(totest > 0 && `${totest} in review`, revise > 0 && `${revise} sent back`);
  const promote = [
    { label: 'Give it a card of its own…', icon: 'story', run: () => promoteDialog(section, group) },
  ];
  return h(
    'div.row.group-row',
    {
      key: `${section.name}/${group.id}/${group.key}`,
      style: `--depth: ${depth}`,
      'data-open': node && node === cardOf(address.card),
    },
    row.fold ? foldButton(row, `Cards of ${group.title}`) : h('span.unfoldable'),
    icon(node ? tierIcon(node.type) : 'folder'),
    node ? [h('span.key', node.key), cardTitleLink(node)] : h('span.title', group.title),
    h('span.marks', job && workMark(job), phaseBadge(group.phase), !row.open && h('span.faint', concerns)),
    progressOf(group.stats) ?? h('span.progress'),
    node || (group.id && innerTier())
      ? moreButton(`Actions for ${node?.key ?? group.title}`, () => (node ? nodeEntries(node) : promote))
      : h('span.unfoldable'),
  );
}

const finishedRow = (row) =>
  h(
    'div.row.section-row',
    { key: 'finished' },
    h(
      'button.title.faint',
      { type: 'button', 'aria-expanded': row.open, onclick: () => flipFold(row) },
      icon(row.open ? 'down' : 'right'),
      counted(row.finished, 'finished section'),
    ),
  );

function outlineRow(row) {
  if (row.card) return cardRow(row.card, row.depth);
  if (row.group) return groupRow(row);
  return row.section ? sectionRow(row) : finishedRow(row);
}

/** Whoever looks for a finished card has to see that the list holds it back. */
const finishedButton = () =>
  !isFiltered() &&
  hub.work.some(({ bucket }) => bucket === 'done') &&
  button(
    address.finished ? 'Hide finished' : 'Show finished',
    () => go({ finished: address.finished ? '' : 'shown' }),
    { kind: 'quiet' },
  );

/** What concerns the list as a whole. */
function outlineMenu() {
  const setAll = (open) => () => {
    const ids = hub.sections.flatMap(({ name, tree }) => [
      name,
      ...tree.epics.map(({ id }) => `${name}/epic ${id}`),
      ...tree.stories.map(({ id }) => `${name}/${id}`),
    ]);
    setFolds(new Map(ids.map((id) => [id, open])));
  };
  const outer = outerTier();
  return moreButton('The list', () => [
    { label: 'Open all', icon: 'down', run: setAll(true) },
    { label: 'Close all', icon: 'right', run: setAll(false) },
    outer && {
      label: `New ${outer.label.toLowerCase()}…`,
      icon: tierIcon(outer.type),
      run: () => newNodeDialog({ type: outer.type }),
    },
    { label: 'New section…', icon: 'plus', run: newSectionDialog },
  ]);
}

const outline = () =>
  h('div.outline.scroller', keepsPlace('outline'), longList('outline', outlineRows(), 37, outlineRow));
