// The keyboard: from card to card with the arrows, and a letter for what is done most.

/** The card that a letter means: the open one, else that with the focus. */
const cardAtHand = () =>
  cardOf(address.card) ??
  cardOf(
    document.activeElement.closest('.tile, .row')?.querySelector('[id^=card-]')?.id.slice('card-'.length),
  );

const openReview = () => {
  const card = !address.ask && cardOf(address.card);
  return card && card.bucket === 'totest' && !card.node && document.getElementById('verdict') ? card : null;
};

function openMoveMenu() {
  const card = cardAtHand();
  const anchor = document.getElementById('set-status') ?? document.getElementById(`card-${card?.key}`);
  if (card && !card.node && anchor) openMenu(anchor, () => [`Move ${card.key} to`, ...moveEntries(card)]);
}

/** [key, what it does, work] */
const KEYS = [
  ['/', 'Search', () => focusOn('search')],
  ['W', 'Work through what waits for you', () => workThrough()],
  ['C', 'Write down something new that you need', () => (innerTier() ? newNodeDialog() : newCardDialog())],
  ['M', 'Move the card to another status', openMoveMenu],
  ['A', 'Accept the card in review', () => openReview() && isSeen() && accept(openReview())],
  ['R', 'Send it back, or say what has to change', () => openReview() && sendBack(openReview())],
  ['Z', 'Take back what you have just done', () => takeLastBack()],
  ['?', 'Show these keys', () => showKeys()],
];
/** Those that work by themselves, for the list. */
const OTHER_KEYS = [
  ['↑ ↓ ← →', 'From card to card; in the list also open and close'],
  ['Enter', 'Open'],
  ['← →', 'In an open card: the one before, the next one that waits'],
  ['Ctrl Enter', 'Send what you have written'],
  ['Ctrl K', 'Search, also while you write'],
  ['Esc', 'Close'],
];

function showKeys() {
  const line = ([keys, text]) =>
    h('div.key-line', { key: text }, h('span', keys.split(' ').map(keyCap)), h('span', text));
  openDialog({
    title: 'Keys',
    text: 'The letters work whenever you are not writing.',
    fields: () => h('div.key-list', [...OTHER_KEYS, ...KEYS].map(line)),
  });
}

/** Whether something of the element can be seen where it scrolls. */
function isInSight(element) {
  const { top, bottom } = element.getBoundingClientRect();
  const frame = element.closest('.cards, .scroller, .rows')?.getBoundingClientRect();
  return !frame || (bottom > frame.top + 4 && top < frame.bottom - 4);
}

const STOPS = '.view :is(.tile, .outline .row, .waits):not([data-settled])';
const stopIn = (row) => row.querySelector('.title:is(a, button), .stop');

/** How far it is from one row to another in the direction of an arrow; endless when it lies elsewhere. */
function distance(key, from, to) {
  const beside = Math.max(0, to.left - from.right, from.left - to.right);
  const above = Math.max(0, to.top - from.bottom, from.top - to.bottom);
  const ahead = {
    ArrowDown: to.top >= from.bottom - 4,
    ArrowUp: to.bottom <= from.top + 4,
    ArrowRight: to.left >= from.right - 4,
    ArrowLeft: to.right <= from.left + 4,
  }[key];
  if (!ahead) return Infinity;
  return /Up|Down/.test(key) ? above + 10 * beside : Math.abs(to.top - from.top) + 10 * beside;
}

/** From card to card; on a row that folds, left and right close and open it. */
function walkCards(event) {
  const rows = [...document.querySelectorAll(STOPS)].filter((row) => stopIn(row));
  const current = document.activeElement.closest(STOPS);
  const fold = current?.querySelector('[aria-expanded]');
  if (fold && /Left|Right/.test(event.key)) {
    event.preventDefault();
    if ((fold.getAttribute('aria-expanded') === 'true') === (event.key === 'ArrowLeft')) fold.click();
    return;
  }
  const place = current?.getBoundingClientRect();
  const next = current
    ? rows
        .filter((row) => row.parentNode === current.parentNode || isInSight(row))
        .map((row) => [distance(event.key, place, row.getBoundingClientRect()), row])
        .reduce((best, one) => (one[0] < best[0] ? one : best), [Infinity, null])[1]
    : rows.find(isInSight);
  if (!next) return;
  event.preventDefault();
  stopIn(next).focus();
}

const SCROLL_STEPS = { ArrowDown: 60, ArrowUp: -60, PageDown: 500, PageUp: -500, ' ': 500 };

/** The open card scrolls, though the focus is on the panel around it. */
function walkPanel(event) {
  const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
  if (step && !address.ask) stepWaiting(step);
  else if (SCROLL_STEPS[event.key] && event.target.id === 'panel')
    event.target.querySelector('.scroller')?.scrollBy({ top: SCROLL_STEPS[event.key] });
  else return;
  event.preventDefault();
}

/** A view without cards scrolls, though the focus is still on the link that led there. */
function walkView(event) {
  const sheet = document.querySelector('.view .sheet');
  if (!sheet && event.key.startsWith('Arrow')) walkCards(event);
  else if (event.key !== ' ') sheet?.scrollBy({ top: SCROLL_STEPS[event.key] ?? 0 });
}

function closeTop(event, typing) {
  if (event.target.closest('.chat')) toggleChat();
  else if (typing) return;
  else if (address.ask) closeQuestion();
  else if (address.card) closeCard();
  else if (chatOpen) toggleChat();
}

/** Escape in a field that has no use for it itself: the keys work again, and the next one closes. */
function leaveField({ key, target, defaultPrevented, isComposing }) {
  if (key !== 'Escape' || defaultPrevented || isComposing) return;
  if (!isTextField(target) || target.closest('dialog, .chat')) return;
  target.blur();
  target.closest('.panel')?.focus();
}

function onKey(event) {
  if (event.defaultPrevented || event.isComposing || event.target.closest('dialog')) return;
  if (hub && (event.ctrlKey || event.metaKey) && !event.altKey && event.key.toLowerCase() === 'k') {
    event.preventDefault();
    isWriting = false;
    focusOn('search');
  }
  if (event.ctrlKey || event.metaKey || event.altKey || isKeyStray) return;
  const typing = isTextField(event.target);
  if (!hub) {
    // The only key of the list of hubs.
    if (event.key.toUpperCase() === 'Z' && !typing) carryOut(takeLastBack);
    return;
  }
  if (event.key === 'Escape') closeTop(event, typing);
  if (typing) return;
  if (event.key.startsWith('Arrow') || SCROLL_STEPS[event.key]) {
    if (event.target.closest('.panel')) walkPanel(event);
    else if (!event.target.closest('.chat, .scroller:not(.outline)')) walkView(event);
    return;
  }
  const [, , run] = KEYS.find(([key]) => key === event.key.toUpperCase()) ?? [];
  // A key that is held down acts once.
  if (!run || event.repeat) return;
  event.preventDefault();
  carryOut(run);
}
