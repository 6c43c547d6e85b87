// Hubs of hundreds and thousands of cards.
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { journey } from './board.js';
import { until } from './support.js';

const isFocused = (locator) => locator.evaluate((element) => element === document.activeElement);

/** From TS-100 on. */
function addChores(board, count) {
  for (let number = 100; number < 100 + count; number++) {
    fs.writeFileSync(
      path.join(board.hub, `cards/members/ts-${number}.md`),
      `---\ncard:\n  key: TS-${number}\n  task: Chore ${number}\n  assignee: mira\n  labels: [mail]\n  status: To Do\n---\n`,
    );
  }
}

journey(
  'a long lane draws what is in sight, and all of it can be reached',
  { prepare: (board) => addChores(board, 400) },
  async (board, page) => {
    await board.tile('TS-14').waitFor();
    assert.ok((await page.locator('.tile').count()) < 100);

    // The Tab key passes every card, wherever the window's edge cuts the last one in sight.
    const lane = board.lane('To Do');
    for (const height of [700, 740, 780]) {
      await page.setViewportSize({ width: 1360, height });
      await page.reload();
      await lane.locator('a.title').first().focus();
      const focused = lane.locator('.tile:focus-within');
      while ((await focused.locator('.key').innerText()) !== 'TS-115') {
        await lane.locator('.tile:focus-within + .tile').waitFor();
        for (const _ of ['its menu', 'the next card']) await page.keyboard.press('Tab');
      }
    }

    // A card that leaves further up takes neither the place nor the focus away.
    const focused = page.locator('#card-TS-115');
    const { y } = await focused.boundingBox();
    board.edit(board.cardFile('TS-14'), (text) => text.replace(/status: .*/, 'status: In Progress'));
    await board.lane('In Progress').locator('#card-TS-14').waitFor();
    await until('the old place', async () => Math.abs((await focused.boundingBox()).y - y) < 2);
    assert.ok(await isFocused(focused));

    await until('the last card', async () => {
      await board
        .lane('To Do')
        .locator('.cards')
        .evaluate((list) => (list.scrollTop = list.scrollHeight));
      // Those that wait for others come last.
      return board.tile('TS-17').isVisible();
    });
    await until('few cards', async () => (await page.locator('.tile').count()) < 100);
    await page.locator('#search').fill('chore 10');
    await until('the matches', () =>
      board.tile('TS-109').evaluate((tile) => tile.getBoundingClientRect().top > 0),
    );
  },
);

journey(
  'on a large hub a saved change shows while one types on',
  { prepare: (board) => addChores(board, 2000) },
  async (board, page) => {
    await board.goTo('card=TS-14');
    await page.locator('#set-task').fill('Renamed');
    await page.locator('#set-estimateHours').focus();
    await until('the new title', async () => {
      await page.keyboard.type('1');
      return board.tile('TS-14').getByText('Renamed').isVisible();
    });
  },
);
