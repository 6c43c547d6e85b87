// The review form on a card's page, which sends nothing: it opens the decision on the board, where the person
// confirms it. And what has to outlast a reload: a served page loads itself anew whenever a card changes, also
// while somebody types.
(() => {
  'use strict';

  function stored(name) {
    try {
      return JSON.parse(sessionStorage.getItem(name)) ?? {};
    } catch {
      return {}; // a browser that keeps nothing
    }
  }

  function store(name, value) {
    try {
      sessionStorage.setItem(name, JSON.stringify(value));
    } catch {
      // as above
    }
  }

  const reviewForm = () => document.querySelector('[data-rv="accept"]')?.closest('[data-key]');
  const draftFields = (form) => form.querySelectorAll('textarea, input');
  const draftName = () => `tarnvelReview:${location.pathname}`;

  /** What was handed to the board stays here, too, until the card was decided. */
  function keepDraft() {
    const form = reviewForm();
    if (!form) return;
    const draft = { sent: Boolean(form.dataset.sent) };
    for (const field of draftFields(form)) {
      const text = field.type === 'password' ? '' : field.value;
      const cursor = field === document.activeElement && [field.selectionStart, field.selectionEnd];
      if (text || cursor) draft[field.dataset.rv] = { text, cursor };
    }
    store(draftName(), draft);
  }

  function isOnPage(text) {
    const bare = (words) => words.replace(/\s+/g, ' ').trim();
    return Boolean(text) && bare(document.querySelector('.md-typeset').textContent).includes(bare(text));
  }

  function restoreDraft(form) {
    const draft = stored(draftName());
    // The card has been back to its developer since, with these words in its log.
    if (draft.sent && isOnPage(draft.comment?.text)) return store(draftName(), {});
    if (draft.sent) form.dataset.sent = '1';
    for (const field of draftFields(form)) {
      const { text, cursor } = draft[field.dataset.rv] ?? {};
      if (text) field.value = text;
      if (!cursor) continue;
      field.focus({ preventScroll: true });
      field.setSelectionRange(...cursor);
    }
  }

  /** The card has left its review, and the form is gone. Words that nobody has got yet stay to be copied. */
  function showUnsentWords() {
    const { sent, comment } = stored(draftName());
    if (sent || !comment?.text) return store(draftName(), {});
    const words = Object.assign(document.createElement('blockquote'), {
      className: 'tarnvel-unsent',
      textContent: comment.text,
    });
    const remark = 'This card is no longer in review. Your comment was not sent:';
    document.querySelector('.md-typeset h1')?.after(remark, words);
  }

  /** The page's folds by their titles, in which figures may change. */
  function folds() {
    const found = new Map();
    for (const fold of document.querySelectorAll('.md-typeset details')) {
      const title = fold.querySelector('summary').textContent.replace(/\d+/g, '');
      for (let i = 1; ; i++) {
        if (found.has(`${title} ${i}`)) continue;
        found.set(`${title} ${i}`, fold);
        break;
      }
    }
    return found;
  }

  function keepView() {
    const open = [...folds()].map(([title, fold]) => [title, fold.open]);
    store('tarnvelView', { page: location.pathname, open: Object.fromEntries(open), top: scrollY });
  }

  function restoreView() {
    const { page, open, top } = stored('tarnvelView');
    if (page !== location.pathname) return;
    for (const [title, fold] of folds()) fold.open = open[title] ?? fold.open;
    // The browser has tried to scroll back while the page was still too short.
    if (performance.getEntriesByType('navigation')[0].type === 'reload') scrollTo(0, top);
  }

  function decide(form, decision) {
    const field = (name) => form.querySelector(`[data-rv="${name}"]`);
    const say = (text) => (field('msg').textContent = text);
    const note = field('comment').value.trim();
    if (decision === 'revise' && !note) {
      say('Write what must change first.');
      field('comment').focus();
      return;
    }
    const board = document.querySelector('a.tarnvel-board');
    // Ours stands above the form. One below it is the card's own, and may lead anywhere.
    if (!board || form.compareDocumentPosition(board) & Node.DOCUMENT_POSITION_FOLLOWING) {
      say('Open this card on the local board to accept or revise it.');
      return;
    }
    const order = { card: form.dataset.key, do: decision, by: field('reviewer').value.trim(), note };
    const pairs = Object.entries(order).map(([name, value]) => `${name}=${encodeURIComponent(value)}`);
    window.open(`${board.href.split('#')[0]}#${pairs.join('&')}`, '_blank', 'noopener');
    form.dataset.sent = '1';
    keepDraft();
    say('Confirm it on the board.');
  }

  let loaded = false;
  function init() {
    if (!loaded) restoreView();
    loaded = true;
    const form = reviewForm();
    if (!form) return showUnsentWords();
    if (form.dataset.bound) return;
    form.dataset.bound = '1';
    form.querySelector('[data-rv="msg"]')?.setAttribute('role', 'status');
    form.addEventListener('click', ({ target }) => {
      const decision = target.closest('button[data-rv]')?.dataset.rv;
      if (decision) decide(form, decision);
    });
    restoreDraft(form);
    form.addEventListener('input', () => {
      delete form.dataset.sent;
      keepDraft();
    });
  }

  // Letters that are typed while a page loads are lost, and so is what the search has found: the next version
  // waits for a pause, for the end of a word that is put together from several keys, and until the search is
  // closed.
  const PAUSE_MS = 1000;
  let lastTyped = 0;
  let composing = false;
  addEventListener('input', () => (lastTyped = Date.now()));
  addEventListener('compositionstart', () => (composing = true));
  addEventListener('compositionend', () => (composing = false));
  addEventListener('newversion', (event) => {
    event.preventDefault();
    const load = () => {
      const searching = document.getElementById('__search')?.checked;
      const early = searching || composing ? PAUSE_MS : lastTyped + PAUSE_MS - Date.now();
      if (early > 0) setTimeout(load, early);
      else location.reload();
    };
    load();
  });

  addEventListener('pagehide', () => {
    keepView();
    keepDraft();
  });

  // The theme changes pages without loading them anew.
  if (window.document$?.subscribe) window.document$.subscribe(init);
  else if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', init);
  else init();
})();
