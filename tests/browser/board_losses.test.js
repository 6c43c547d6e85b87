// Nothing that was typed is lost, whatever happens to the program and its files.
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { journey } from './board.js';
import { until } from './support.js';

const isFocused = (locator) => locator.evaluate((element) => element === document.activeElement);

journey('the page goes on by itself after a restart of the server', {}, async (board, page) => {
  await board.goTo('card=TS-14');
  await board.press('Edit Summary');
  await board.panel.locator('.editor textarea').fill('Typed while the server was away');
  await board.server.stop();
  await page.locator('.lost').waitFor();
  await board.press('Save');
  await board.sees('what you typed is kept', board.panel);
  await board.inspect('server lost');

  await board.serve(new URL(board.url).port);
  await page.locator('.lost').waitFor({ state: 'detached' });
  await board.press('Save');
  await until('the text in the file', () => board.card('TS-14').includes('Typed while the server was away'));
});

journey('what was typed outlives a broken configuration, and its card', {}, async (board, page) => {
  await board.goTo('card=TS-14');
  await board.press('Edit Summary');
  const editor = board.panel.locator('.editor textarea');
  await editor.fill('An hour of thinking');
  const sound = board.read('tarnvel.yml');
  const refused = page.waitForResponse((reply) => reply.url().includes('/card/TS-14') && !reply.ok());
  board.edit('tarnvel.yml', (text) => `${text}\n: [`);
  await refused;
  await board.sees('What you see may be out of date');
  await board.inspect('broken configuration');
  assert.ok(await isFocused(editor));
  board.edit('tarnvel.yml', () => sound);
  await page.locator('.lost').waitFor({ state: 'detached' });

  await board.press(/more fields/);
  await page.locator('#set-labels').click();
  fs.rmSync(path.join(board.hub, board.cardFile('TS-14')));
  await board.sees('There is no card TS-14');
  assert.equal(await editor.inputValue(), 'An hour of thinking');
  await board.inspect('card gone');
  page.complaints = page.complaints.filter((text) => !/status of (404|500)/.test(text));
});
