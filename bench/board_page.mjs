// How the board page does on a large hub, in Chromium:
//
//   tests/support/npm_packages tests/browser build/tests/browser
//   TARNVEL_BUILD=$PWD/build node bench/board_page.mjs [CARDS]
//
// The build needs -DTARNVEL_BENCH=ON.
import { execFileSync } from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';
import { Machine, launchBrowser, until } from '../tests/browser/support.js';

const RUNS = 5;
const cards = process.argv[2] ?? '10000';

const median = (numbers) => [...numbers].sort((a, b) => a - b)[numbers.length >> 1];
const report = (what, times) =>
  console.log(`${what}: ${median(times).toFixed(0)} ms, at worst ${Math.max(...times).toFixed(0)} ms`);

/** In the page: notes when the frame with the first cards, and that after each key, has been painted. */
function watch() {
  const painted = (then) => requestAnimationFrame(() => setTimeout(then));
  const observer = new MutationObserver(() => {
    if (!document.querySelector('.tile')) return;
    observer.disconnect();
    painted(() => (window.firstCards = performance.now()));
  });
  observer.observe(document, { childList: true, subtree: true });
  window.keystrokes = [];
  addEventListener('keydown', ({ timeStamp }) =>
    addEventListener('input', () => painted(() => window.keystrokes.push(performance.now() - timeStamp)), {
      once: true,
    }),
  );
}

/**
 * Playwright has the browser keep a decoded copy of every answer, on the page's own thread: a tenth of a second
 * for a large board, which no person waits for. It has no public switch for that.
 */
async function unwatchedPage(browser) {
  const page = await browser.newPage({ viewport: { width: 1360, height: 860 } });
  await page._connection.toImpl(page).delegate._mainFrameSession._client.send('Network.disable');
  return page;
}

const machine = new Machine();
const browser = await launchBrowser();
try {
  const hub = machine.path('hub');
  execFileSync(path.join(process.env.TARNVEL_BUILD, 'bench/make_hub'), [hub, '--cards', cards], {
    env: machine.env,
  });
  const server = machine.start('--hub', hub, 'board', '--no-open', '--port', '0');
  const url = await until('the server', () => server.printed.match(/http:\S+/)?.[0]);
  const page = await unwatchedPage(browser);
  await page.addInitScript(watch);

  const firstCards = [];
  for (let run = 0; run < RUNS; run++) {
    await page.goto(url);
    firstCards.push(await until('the cards', () => page.evaluate(() => window.firstCards)));
  }
  report(`first of ${cards} cards on the screen`, firstCards);

  for (const address of ['layout=list', '']) {
    await page.evaluate((hash) => (location.hash = hash), address);
    await page.locator(address ? '.outline' : '.lanes').waitFor();
    console.log(`elements at #${address}: ${await page.locator('*').count()}`);
  }

  // Words that leave most cards, that change all that are in sight, and that leave none.
  const texts = (selector) => page.locator(selector).allInnerTexts();
  const words = [
    (await texts('.tile .title'))[0].slice(0, 12),
    (await texts('.tile .key')).at(-1),
    '987',
    'zq',
  ];
  // Meanwhile a card keeps changing, as it does under an agent, so that every poll brings news.
  const card = path.join(hub, await page.evaluate(() => hub.work[0].path));
  const rename = (text) => text.replace(/task: .*/, `task: Renamed at ${Date.now()}`);
  setInterval(
    () => fs.existsSync(card) && fs.writeFileSync(card, rename(fs.readFileSync(card, 'utf8'))),
    1000,
  ).unref();
  for (const layout of ['lanes', 'list']) {
    await page.evaluate((hash) => (location.hash = hash), `layout=${layout}`);
    for (const word of words) {
      await page.locator('#search').pressSequentially(word, { delay: 200 });
      for (const _ of word) await page.keyboard.press('Backspace', { delay: 200 });
    }
    report(
      `a keystroke in the filter of the ${layout}`,
      await page.evaluate(() => window.keystrokes.splice(0)),
    );
  }
} finally {
  await browser.close();
  await machine.close();
}
