// The hub as the views ask about it: cards by key, statuses, tiers.

/** The answer of `board`, with what is looked up in it; null until that has come. */
let hub = null;

const actor = () => preference('actor') || hub?.actor || '';

function indexBoard(board) {
  const cards = board.sections.flatMap((section) => section.cards);
  const byKey = new Map(cards.toReversed().map((card) => [card.key.toUpperCase(), card]));
  // The story of each card, and the entry of the tree that each node card stands for.
  const storyOf = new Map();
  const groupOf = new Map();
  for (const { tree } of board.sections) {
    for (const story of tree.stories)
      for (const key of story.keys) if (!storyOf.has(key)) storyOf.set(key, story);
    for (const group of [...tree.stories, ...tree.epics]) if (group.key) groupOf.set(group.key, group);
  }
  const work = cards.filter((card) => !card.node);
  const people = unique(work.map((card) => card.assignee).filter(Boolean)).sort();
  return { ...board, cards, work, byKey, storyOf, groupOf, people };
}

const cardOf = (key) => hub.byKey.get(key?.toUpperCase());
/** A card whose key an earlier one has. The server would take whatever is done with it to that one. */
const isShadowed = (card) => cardOf(card.key) !== card;
const sectionOf = (name) => hub.sections.find((section) => section.name === name);
const sectionChoices = () => hub.sections.map(({ name, title }) => [name, withoutEmoji(title)]);
const isTimed = () => hub.scheduling === 'time';

/** A hub whose cards stand by themselves has no tiers. */
const outerTier = () => hub.hierarchy[0];
const innerTier = () => hub.hierarchy.at(-1);
const isOuterNode = (card) => card.node && card.type === outerTier()?.type;
const tierIcon = (type) => (hub.hierarchy.length > 1 && type === outerTier().type ? 'epic' : 'story');

/** A card that says what is wanted, and waits for a person to make it work. */
const isDraft = (card) => !card.node && card.grounding === 'functional';
const scopeChanged = (card) => card.node && card.scope.toLowerCase() === 'changed';
const isUnplanned = (card) =>
  card.node && hub.groupOf.get(card.key)?.phase.id === 'submitted' && !childrenOf(card).length;
const cardIcon = (card) =>
  card.node ? tierIcon(card.type) : isDraft(card) && card.bucket === 'todo' ? 'draft' : card.bucket;

/** The keys of the unfinished cards that this one needs. */
function blockersOf(card) {
  return card.bucket === 'done'
    ? []
    : card.deps.filter((key) => cardOf(key) && cardOf(key).bucket !== 'done');
}

/** The cards directly below a node. */
function childrenOf(node) {
  const inFolder = hub.groupOf.get(node.key)?.keys?.map(cardOf) ?? [];
  const byParent = derived('children', [hub], () => groupBy(hub.cards, (card) => card.parent));
  return unique([...(byParent.get(node.key.toUpperCase()) ?? []), ...inFolder]).filter(
    (card) => card && card.key !== node.key,
  );
}

/** Entry of a section's tree → its work cards. The tree has only keys: one that two cards share gives each once. */
function workByStory() {
  const ofSection = ({ cards, tree }) => {
    const unplaced = groupBy(cards, (card) => card.key);
    const work = ({ keys }) =>
      keys.map((key) => unplaced.get(key)?.shift()).filter((card) => card && !card.node);
    return tree.stories.map((story) => [story, work(story)]);
  };
  return derived('work by story', [hub], () => new Map(hub.sections.flatMap(ofSection)));
}

/** Asked for every card, and nearly all of them spell the name as the table does. */
const findStatus = (table, word) =>
  table.find(({ name }) => name === word) ??
  table.find(({ name, aliases = [] }) => [name, ...aliases].some((known) => sameName(known, word)));

/** The statuses and the allowed moves of a card: the hub's, or those of its type. */
const workflowOf = (card) => (Object.hasOwn(hub.types, card.type) ? hub.types[card.type] : hub);

/** The statuses that may follow the card's own. */
function nextStatuses(card) {
  const { statuses, next } = workflowOf(card);
  const current = findStatus(statuses, card.status);
  const allowed = next?.[current?.name];
  return statuses.filter((status) => status !== current && (!allowed || allowed.includes(status.name)));
}

/** Of a table, the status of that name, else the first of that stage. */
function nearestStatus(table, word, stage) {
  const named = findStatus(table, word);
  return named?.stage === stage ? named : table.find((status) => status.stage === stage);
}

const isOpenCard = ({ key }) => sameName(key, address.card ?? '');
const cardLink = (key) => linkTo({ card: key });
const openCard = (key) => go({ card: key });
const openCardAction = (key) => ({ label: 'Open', run: () => openCard(key) });

const PHASE_TONES = {
  delivery: 'accent',
  review: 'accent',
  attention: 'danger',
  delivered: 'success',
  scope: 'warning',
};
/** Without the count that the label of a delivery ends with: that stands beside it, with a meter. */
const phaseBadge = ({ id, label, done, total }) =>
  badge(withoutEmoji(label).replace(` ${done}/${total}`, ''), PHASE_TONES[id]);

const doneText = (stats) =>
  stats?.total > 0 && `${numberText(stats.done)} of ${numberText(stats.total)} done`;

/** "3 of 8 done", with a meter. */
function progressOf(stats) {
  if (!stats.total) return null;
  const left = isTimed() && stats.est_left > 0 && `${hoursText(stats.est_left)} left`;
  return h('span.progress', h('span.faint', dotted(doneText(stats), left)), meter(stats.pct));
}
