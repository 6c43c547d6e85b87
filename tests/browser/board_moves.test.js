// Cards go from lane to lane, and a refusal puts them back.
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { journey } from './board.js';
import { until } from './support.js';

journey(
  'a dragged card moves, and a forbidden move is taken back with its reason',
  {},
  async (board, page) => {
    await board.goTo('view=settings&tab=workflow');
    await page.getByLabel('From To Do to Done').uncheck();
    await board.press('Save the workflow');
    await board.sees('The workflow is saved');
    await board.goTo('');

    const before = board.card('TS-14');
    await board.tile('TS-14').dragTo(board.lane('Done'));
    await board.sees(/TS-14 stays where it was: transition not allowed: To Do → Done/);
    await board.lane('To Do').getByText('Extend a loan').waitFor();
    assert.equal(board.card('TS-14'), before);

    await board.tile('TS-14').dragTo(board.lane('In Progress'));
    await board.lane('In Progress').getByText('Extend a loan').waitFor();
    await until('the move in the file', () => /status: "?In Progress/.test(board.card('TS-14')));

    // Out of review, a drag is the decision: it accepts, or asks what has to change.
    await board.tile('TS-5').dragTo(board.lane('Revise'));
    const field = board.panel.getByLabel('Your words');
    await until('the cursor', () => field.evaluate((element) => element === document.activeElement));
    await board.press('Close the card');
    await board.tile('TS-5').dragTo(board.lane('Done'));
    await board.sees('TS-5 is accepted');
    assert.match(board.card('TS-5'), /ACCEPTED → \*\*Done\*\* by ines/);
  },
);

journey('a card that has the key of another one cannot move that one', {}, async (board, page) => {
  const twin = 'cards/members/zz-copy.md';
  fs.writeFileSync(path.join(board.hub, twin), board.card('TS-14').replace(/task: .*/, 'task: A copy'));
  const tiles = page.locator('.tile', { hasText: 'TS-14' });
  await tiles.nth(1).waitFor();
  const shadowed = tiles.filter({ hasText: 'Key used twice' });
  const before = [board.card('TS-14'), board.read(twin)];
  await shadowed.dragTo(board.lane('In Progress'));
  await board.inspect('key used twice');
  await board.tile('TS-8').dragTo(board.lane('In Progress'));
  await until('the other move', () => /status: "?In Progress/.test(board.card('TS-8')));
  assert.deepEqual([board.card('TS-14'), board.read(twin)], before);
  await board.goTo('layout=list');
  for (const name of ['Extend a loan', 'A copy'])
    await page.locator('.outline').getByRole('link', { name }).waitFor();
});
