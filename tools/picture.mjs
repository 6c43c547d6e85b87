// Takes the README's picture of the board from the example, with the program that ./check has built:
//
//   TARNVEL_BUILD=$PWD/build-check node tools/picture.mjs
import path from 'node:path';
import { Machine, SOURCES, launchBrowser, openPage, until } from '../tests/browser/support.js';

const machine = new Machine();
const browser = await launchBrowser();
try {
  const server = machine.start('--hub', machine.makeExample(), 'board', '--no-open', '--port', '0');
  const page = await openPage(browser, { viewport: { width: 1360, height: 680 } });
  await page.goto(await until('the server', () => server.printed.match(/http:\S+/)?.[0]));
  await page.locator('.tile').first().waitFor();
  await page.screenshot({ path: path.join(SOURCES, 'docs/board.png') });
} finally {
  await browser.close();
  await machine.close();
}
