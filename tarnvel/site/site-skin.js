// What the skin cannot do by style alone.
(() => {
  'use strict';

  const STAGE_SIGNS = new Map([
    ['⬜', 'Not started'],
    ['🔨', 'In progress'],
    ['🧪', 'To test'],
    ['🔁', 'Sent back'],
    ['✅', 'Done'],
  ]);

  // Shown inside a frame of the board, the site leaves header and footer to the page around it.
  if (window.self !== window.top) document.documentElement.classList.add('tarnvel-shell');

  document
    .querySelector('link[rel="icon"]')
    ?.setAttribute('href', new URL('logo.png', document.currentScript.src));

  /** Bars of ten characters become drawn ones; the figure behind each says the same in words. */
  function drawBars() {
    for (const code of document.querySelectorAll('.md-typeset code')) {
      const figure =
        /^[█░]{10}$/.test(code.textContent) && code.nextElementSibling?.textContent.match(/^(\d+)%$/);
      if (!figure) continue;
      const bar = Object.assign(document.createElement('span'), { className: 'tarnvel-bar' });
      bar.style.setProperty('--filled', `${Math.min(figure[1], 100)}%`);
      code.replaceWith(bar);
    }
  }

  function nameColumns() {
    for (const header of document.querySelectorAll('.md-typeset th')) {
      header.dataset.column = header.textContent;
      if (STAGE_SIGNS.has(header.textContent)) header.title = STAGE_SIGNS.get(header.textContent);
    }
  }

  /** People want to know which card it is before they are asked to accept it. */
  function titleFirst() {
    const badge = document.querySelector('.md-typeset > [style^="float:right"]');
    const title = document.querySelector('.md-typeset > h1');
    if (badge && title) badge.after(title);
  }

  function init() {
    drawBars();
    nameColumns();
    titleFirst();
  }

  // The theme changes pages without loading them anew.
  if (window.document$?.subscribe) window.document$.subscribe(init);
  else init();
})();
