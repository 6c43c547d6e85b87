// What waits for the person, as rows that keep their places while she is among them.

/** Without the cards that she has just decided about. */
const inReview = () => hub.work.filter((card) => card.bucket === 'totest' && !pendingMoves.has(card.key));

/**
 * What only she can decide, the most pressing first: { id, icon, reason, title, key, note, label, run }. `label`
 * names the decision.
 */
function waitingItems() {
  const plan = proposedPlan();
  const decidable = derived('waiting', [hub, pendingMoves, plan, hubJobs()], () => {
    const of = (cards, picture, reason, label, noteOf) =>
      cards.map((card) => ({
        id: `${reason} ${card.key}`,
        icon: picture,
        reason,
        title: card.task,
        key: card.key,
        note: noteOf?.(card),
        label,
        isCard: true,
        run: () => openCard(card.key),
      }));
    const handedOver = (card) => card.since ?? card.lastActivity ?? '';
    const planned = (node) => {
      const count = hub.groupOf.get(node.key)?.stats.total;
      return count > 0 && `${counted(count, 'card')} planned for the old words`;
    };
    return [
      plan
        ? {
            id: 'plan',
            icon: 'agent',
            reason: 'Plan proposed',
            title: 'A plan for the whole project',
            label: 'Look at it',
            run: () => go({ view: 'plan', card: '' }),
          }
        : [],
      of(hub.proposed.map(cardOf).filter(Boolean), 'agent', 'Cards proposed', 'Look at them'),
      of(
        inReview().toSorted((a, b) =>
          handedOver(a) < handedOver(b) ? -1 : handedOver(a) > handedOver(b) ? 1 : 0,
        ),
        'totest',
        'Ready for review',
        'Review',
        (card) => dotted(dayText(handedOver(card), hub.today), card.by ?? card.assignee),
      ),
      of(hub.cards.filter(scopeChanged), 'warning', 'Request changed', 'Decide', planned),
      of(
        hub.work.filter((card) => isDraft(card) && card.bucket === 'todo'),
        'draft',
        'Draft',
        'Confirm',
      ),
      of(hub.cards.filter(awaitsPlanning), 'story', 'Not planned yet', 'Plan'),
    ].flat();
  });
  const questions = openQuestions().map((question) => ({
    id: `question ${question.id}`,
    icon: 'question',
    reason: 'The agent asks',
    title: question.questions[0].question,
    key: question.key,
    note: timeLeft(question),
    label: 'Answer',
    pressing: !question.expired,
    run: question.run,
  }));
  return [...questions, ...decidable];
}

/** Those that open in the panel, one after the other. */
const waitingCards = () => waitingItems().filter(({ isCard }) => isCard);

/** Opens what waits after the card, or closes the panel when that was all. Who writes on already stays there. */
function showNextWaiting(card) {
  if (isWriting) return;
  const items = waitingCards();
  const at = items.findIndex(({ key }) => key === card.key);
  const next = items[at + 1] ?? items.find(({ key }) => key !== card.key);
  if (next) next.run();
  else closeCard();
}

function stepWaiting(step) {
  const items = waitingCards();
  const at = items.findIndex(({ key }) => sameName(key, address.card ?? ''));
  items.at(at < 0 ? 0 : (at + step) % items.length)?.run();
}

const workThrough = () => waitingItems()[0]?.run();

/** Where the pointer last moved, "inbox" or "board": there, nothing may move away from it before it clicks. */
let pointed = '';
let lastMoved = -Infinity;
/** A hand that rests on the mouse holds nothing up. */
const HOLD_MS = 4000;
addEventListener('pointermove', ({ target }) => {
  const view = target.closest?.('.view');
  pointed = view ? (target.closest('.inbox') ? 'inbox' : 'board') : '';
  lastMoved = performance.now();
});
const stopPointing = () => (pointed = '');
addEventListener('keydown', stopPointing, { capture: true });
document.addEventListener('mouseleave', stopPointing);

const INBOX_ROWS = 3;

/**
 * The rows as they stand. Under a moving pointer, and while one writes, all keep their places: what is new comes last,
 * or a moment later.
 */
function steadyRows(items) {
  const inbox = keep('inbox', () => ({ rows: [], all: false, count: 0 }));
  const isMoving = (since) => performance.now() - since < HOLD_MS;
  const isHeld =
    inbox.rows.length > 0 &&
    document.getElementById('inbox') &&
    ((pointed && isMoving(lastMoved)) || (isTextField(document.activeElement) && isMoving(lastTyped)));
  if (!isHeld) return Object.assign(inbox, { rows: items, count: Math.min(INBOX_ROWS, items.length) });
  const current = new Map(items.map((item) => [item.id, item]));
  const known = new Set(inbox.rows.map(({ id }) => id));
  const added = pointed === 'inbox' ? items.filter(({ id }) => !known.has(id)) : [];
  inbox.rows = [...inbox.rows.map((row) => current.get(row.id) ?? { ...row, settled: true }), ...added];
  return inbox;
}

function inboxRow(item) {
  return h(
    'div.row.waits',
    {
      key: item.id,
      'data-pressing': item.pressing,
      'data-settled': item.settled,
      onclick: () => !item.settled && item.run(),
    },
    icon(item.settled ? 'check' : item.icon),
    h('span.reason', item.settled ? 'Settled' : item.reason),
    h('span.title', item.title),
    h('span.note-text', item.note),
    h('span.key', item.key),
    !item.settled &&
      h('button.button.stop', { type: 'button', 'aria-label': `${item.label}: ${item.title}` }, item.label),
  );
}

/** "Since yesterday: 2 accepted · 1 sent back · TS-16 handed over" */
function recentLine() {
  const { accepted = [], sentBack = [], handedOver = [], since } = hub.recent ?? {};
  const told = (keys, what) => keys.length > 0 && `${keys.length === 1 ? keys[0] : keys.length} ${what}`;
  const text = dotted(
    told(accepted, 'accepted'),
    told(sentBack, 'sent back'),
    told(handedOver, 'handed over'),
  );
  return text && h('span.faint.grows', `Since ${dayText(since, hub.today)}: ${text}`);
}

/** "5 ready for review, 2 not planned yet" */
function reasonsOf(rows) {
  const groups = [...groupBy(rows, ({ reason }) => reason.toLowerCase())];
  return groups.length === 1
    ? groups[0][0]
    : groups.map(([reason, { length }]) => `${length} ${reason}`).join(', ');
}

function inboxStrip() {
  const items = waitingItems();
  const inbox = steadyRows(items);
  const folded = preference('inbox') === 'folded';
  const fold = () => prefer('inbox', folded ? '' : 'folded');
  const { rows, all, count } = inbox;
  const shown = all ? rows : rows.slice(0, count);
  const heading = items.length ? 'Waiting for you' : 'Nothing waits for you';
  return h(
    'section.inbox',
    { id: 'inbox', 'aria-label': 'Waiting for you' },
    h(
      'header',
      rows.length
        ? h(
            'button.fold',
            { type: 'button', 'aria-expanded': !folded, onclick: fold },
            icon(folded ? 'right' : 'down'),
            h('h2', heading),
          )
        : [icon('check'), h('h2', heading)],
      items.length > 0 && h('span.count', numberText(items.length)),
      recentLine() || h('span.grows'),
      items.length > 1 && button(['Work through them', keyCap('W')], workThrough, { kind: 'quiet' }),
    ),
    !folded &&
      rows.length > 0 &&
      h(
        'div.rows',
        all ? longList('inbox', shown, 37, inboxRow) : shown.map(inboxRow),
        (rows.length > shown.length || all) &&
          h(
            'button.row.faint',
            { key: 'more', type: 'button', onclick: () => (inbox.all = !all) },
            icon(all ? 'up' : 'down'),
            all ? 'Show fewer' : `${rows.length - shown.length} more: ${reasonsOf(rows.slice(shown.length))}`,
          ),
      ),
  );
}
