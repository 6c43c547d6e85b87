// Finding the way: the search, and the keys.
import assert from 'node:assert/strict';
import { journey } from './board.js';
import { until } from './support.js';

journey('a story is found by its words and opened with Enter', {}, async (board, page) => {
  await board.tile('TS-14').waitFor();
  await page.keyboard.press('/');
  await page.keyboard.type('fee online');
  await page.getByRole('option', { name: 'Pay the yearly fee online' }).waitFor();
  await board.inspect('search');
  await page.keyboard.press('Enter');
  await page.getByRole('complementary', { name: 'Card TS-18' }).waitFor();
  assert.equal(new URL(page.url()).hash, '#card=TS-18');

  // What is not there can be asked for, in the same words.
  await board.press('Close the card');
  await page.keyboard.press('c');
  await board.dialog.waitFor();
  await page.keyboard.press('Escape');
  await board.dialog.waitFor({ state: 'detached' });
  await page.keyboard.press('/');
  await page.keyboard.type('A zebra');
  await page.getByRole('option', { name: 'New story' }).waitFor();
  await page.keyboard.press('Enter');
  assert.equal(await board.dialog.getByLabel('Title').inputValue(), 'A zebra');
  await board.confirm('Cancel');
  await board.tile('TS-14').waitFor();

  // Settings are found by what they are about.
  await page.keyboard.press('/');
  await page.keyboard.type('label');
  await page.getByRole('option', { name: 'Labels' }).waitFor();
  await page.keyboard.press('Enter');
  await page.getByRole('heading', { name: 'Labels' }).waitFor();

  // A knowledge page is found from within a text field, too.
  await page.keyboard.press('Control+k');
  await page.keyboard.type('lending rules');
  await page.getByRole('group', { name: 'Knowledge' }).getByRole('option').first().click();
  await page.getByRole('article', { name: 'lending-rules.md' }).waitFor();
});

journey('every card can be reached and moved with the arrows and a letter', {}, async (board, page) => {
  const focused = () => page.evaluate(() => document.activeElement.id);
  await board.tile('TS-14').waitFor();
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  assert.match(await focused(), /^card-/, 'past the rail and the bar');
  await page.evaluate(() => document.activeElement.blur());
  await until('a card', async () => {
    await page.keyboard.press('ArrowDown');
    return (await focused()).startsWith('card-');
  });
  const key = (await focused()).slice('card-'.length);
  await page.keyboard.press('m');
  await board.choose('In Progress');
  await until('the move', () => /status: "?In Progress/.test(board.card(key)));
  assert.equal(await focused(), `card-${key}`);
  await page.keyboard.press('Enter');
  await board.panel.waitFor();
  await page.keyboard.press('Escape');
  await board.panel.waitFor({ state: 'detached' });
  assert.equal(await focused(), `card-${key}`);
  await page.keyboard.press('?');
  await board.sees('Take back what you have just done', board.dialog);
  await board.inspect('keys');
  // There is nothing to send.
  await page.keyboard.press('Control+Enter');
  await board.confirm('Close');
});
