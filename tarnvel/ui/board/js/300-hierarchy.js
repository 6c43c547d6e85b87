// Sections, epics, stories and their cards as an outline: the hierarchy view, and the board's list.

/**
 * The rows { section | group | card, depth } of a section. With `shown`, only those cards and what holds them;
 * else the cards of the stories whose ids are in `unfolded`.
 */
function outlineRows(section, { shown, unfolded }) {
  const { stories, epics } = section.tree;
  const storyRows = (story, depth) => {
    const cards = workByStory()
      .get(story)
      .filter((card) => !shown || shown.has(card));
    if (shown && !cards.length) return [];
    const id = `${section.name}/${story.id}`;
    const open = shown || unfolded.has(id);
    const fold = !shown && cards.length > 0 && id;
    return [
      { section, group: story, depth, fold },
      ...(open ? cards.map((card) => ({ card, depth: depth + 1 })) : []),
    ];
  };
  const byEpic = groupBy(stories, (story) => story.epic);
  const epicRows = (epic) => {
    const below = (byEpic.get(epic.id) ?? []).flatMap((story) => storyRows(story, 1));
    return shown && !below.length ? [] : [{ section, group: epic, depth: 0 }, ...below];
  };
  const loose = stories.filter((story) => !epics.some((epic) => epic.id === story.epic));
  const rows = [...epics.flatMap(epicRows), ...loose.flatMap((story) => storyRows(story, 0))];
  return shown && !rows.length ? [] : [{ section }, ...rows];
}

let unfoldedStories = new Set();

function sectionRow(section) {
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
    h('h2', withoutEmoji(section.title)),
    h('span.grows.faint', { title: section.next }, section.next && ['Next: ', markdownLine(section.next)]),
    progressOf(section.stats),
    moreButton(`Actions for ${section.title}`, entries),
  );
}

function groupRow({ section, group, depth, fold }) {
  const node = cardOf(group.key);
  const open = unfoldedStories.has(fold);
  const flip = () => toggle((unfoldedStories = new Set(unfoldedStories)), fold);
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
    fold
      ? iconButton(open ? 'down' : 'right', `Cards of ${group.title}`, flip, { 'aria-expanded': open })
      : h('span.unfoldable'),
    icon(node ? tierIcon(node.type) : 'folder'),
    node ? [h('span.key', node.key), cardTitleLink(node)] : h('span.title', group.title),
    h('span.marks', phaseBadge(group.phase)),
    progressOf(group.stats) ?? h('span.progress'),
    group.id || node
      ? moreButton(`Actions for ${node?.key ?? group.title}`, () => (node ? nodeEntries(node) : promote))
      : h('span.unfoldable'),
  );
}

function outlineRow(row) {
  if (row.card) return cardRow(row.card, row.depth);
  return row.group ? groupRow(row) : sectionRow(row.section);
}

function hierarchyView() {
  const [outer, inner] = [outerTier(), innerTier()].map((tier) => tier.label.toLowerCase());
  if (!hub.sections.length) {
    return emptyState(
      'tree',
      'Nothing is planned yet',
      `Each ${inner} holds one of your requests, and the cards that deliver it. Related ones share one ${outer}.`,
      newNodeButton('primary'),
    );
  }
  const rows = derived('hierarchy rows', [hub, unfoldedStories], () =>
    hub.sections.flatMap((section) => outlineRows(section, { unfolded: unfoldedStories })),
  );
  const foldable = rows.map((row) => row.fold).filter(Boolean);
  const foldAll = () => (unfoldedStories = new Set(unfoldedStories.size ? [] : foldable));
  return [
    h(
      'div.toolbar',
      button(`New ${outer}`, () => newNodeDialog({ type: outerTier().type }), { icon: 'plus' }),
      button('New section', newSectionDialog, { icon: 'plus' }),
      h('span.grows'),
      foldable.length > 0 &&
        button(unfoldedStories.size ? 'Hide the cards' : 'Show all cards', foldAll, { kind: 'quiet' }),
    ),
    h('div.outline.scroller', longList('hierarchy', rows, 38, outlineRow)),
  ];
}
