// What arrives by itself reaches the manager, and never comes between her and a click.
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { journey } from './board.js';
import { until } from './support.js';

journey('work that is handed over moves no row under the pointer', {}, async (board, page) => {
  const button = page.getByRole('button', { name: 'Decide: Be reminded in time' });
  await button.hover();
  const { x, y } = await button.boundingBox();
  board.edit(board.cardFile('TS-16'), (text) => text.replace(/status: .*/, 'status: To Test'));
  await until('the fifth', async () => {
    await page.mouse.move(x + 4 + (Date.now() % 9), y + 4);
    return page.locator('.inbox .count', { hasText: '5' }).count();
  });
  assert.equal((await button.boundingBox()).y, y);

  // A hand that rests on the mouse holds nothing up.
  await page.getByRole('button', { name: 'Review: Mail the day before a tool is due' }).waitFor();
  assert.ok((await button.boundingBox()).y > y);
  assert.equal(await page.title(), '(5) Toolshed');
});

journey(
  'a question reaches a tab that nobody looks at, and moves nothing in an open editor',
  {},
  async (board, page) => {
    const release = board.machine.path('release');
    board.plan(
      { run: `until [ -e '${release}' ]; do sleep 0.1; done` },
      { ask: [{ question: 'Which days does the calendar show?', header: 'Calendar', options: ['All'] }] },
    );
    await page.clock.install();
    await page.reload();
    await board.goTo('view=agent');
    await page.getByLabel('Request to the agent').fill('Build the calendar');
    await board.press('Start');
    await page.locator('.running').waitFor();

    await board.goTo('card=TS-14');
    await board.press('Edit Summary');
    const editor = board.panel.locator('.editor textarea');
    await editor.fill('My own words');
    const places = () =>
      page
        .locator('.panel .button, .view .row, .view .tile, .bar > .button')
        .evaluateAll((all) => all.map((element) => JSON.stringify(element.getBoundingClientRect())));
    const before = await places();

    const look = (hidden) =>
      page.evaluate((value) => {
        Object.defineProperty(document, 'hidden', { value, configurable: true });
        document.dispatchEvent(new Event('visibilitychange'));
      }, hidden);
    await look(true);
    fs.writeFileSync(release, '');
    await until('the title', async () => {
      await page.clock.fastForward(30_000);
      return (await page.title()) === 'The agent asks · Toolshed';
    });
    await look(false);
    await page.getByRole('button', { name: /The agent asks/ }).waitFor();
    assert.deepEqual(await places(), before);
    await page.keyboard.type('!');
    assert.equal(await editor.inputValue(), 'My own words!');
  },
);
