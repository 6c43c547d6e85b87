// The review form on a card's page. It sends nothing: it opens the decision on the board, where the person
// confirms it.
(() => {
  'use strict';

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
    say('Confirm it on the board.');
  }

  function init() {
    const form = document.querySelector('[data-rv="accept"]')?.closest('[data-key]');
    if (!form || form.dataset.bound) return;
    form.dataset.bound = '1';
    form.querySelector('[data-rv="msg"]')?.setAttribute('role', 'status');
    form.addEventListener('click', ({ target }) => {
      const decision = target.closest('button[data-rv]')?.dataset.rv;
      if (decision) decide(form, decision);
    });
  }

  // The theme changes pages without loading them anew.
  if (window.document$?.subscribe) window.document$.subscribe(init);
  else if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', init);
  else init();
})();
