// The dialogs of a release and of what the hub is warned about, as they open and as they are refused.
import fs from 'node:fs';
import path from 'node:path';
import { journey, tryDialogs } from './board.js';

journey('the dialogs of a release', {}, async (board, page) => {
  const write = async () => {
    await board.goTo('view=releases&release=%2B');
    await page.getByLabel('Version').fill('v1.0');
    await board.press('Write the release note');
  };
  board.plan(board.fillsDraft('REL-v1.0', 'Tools are lent at the desk.'), { say: 'Written.' });
  await write();
  await board.sees('Not scheduled yet');
  await write();
  await board.sees('There is a release v1.0 already.');

  await board.goTo('view=releases');
  await page.getByRole('link', { name: /v1\.0/ }).waitFor();
  await board.inspect('releases filled');
  const release = 'view=releases&release=v1.0';
  await tryDialogs(board, [
    ['edit a release', release, ['Edit'], { Title: 'The desk opens' }],
    ['add to a release', release, ['Add a card'], { 'Its key': 'TS-99' }, 'There is no card TS-99.'],
    ['leave out', release, [() => page.getByLabel('Include TS-3').click()], { 'Why?': 'Not live yet' }],
    ['write the guide', release, ['Write']],
  ]);
  await board.press('Review');
  await board.accept('REL-v1.0');
  await tryDialogs(board, [['publish', release, ['Publish']]]);
});

function breakFiles(board) {
  fs.writeFileSync(path.join(board.hub, 'cards/members/broken.md'), '---\ncard: [\n---\n');
  fs.writeFileSync(path.join(board.hub, 'cards/members/zz-copy.md'), board.card('TS-14'));
  board.edit(board.cardFile('TS-8'), (text) => text.replace(/status: .*/, 'status: To Test'));
}

journey('the dialogs that change nothing in the hub', { prepare: breakFiles }, async (board) => {
  for (const [name, address, button, text, leave] of [
    ['warnings', '', /\d warnings/, 'Its key TS-14 is also that of', 'Close'],
    ['name', '', 'Your name: ines', 'Who are you?', 'Cancel'],
    ['material', 'view=plan', 'Add material', 'Material for the agent to read', 'Cancel'],
  ]) {
    await board.goTo(address);
    await board.press(button);
    await board.sees(text, board.dialog);
    await board.inspect(`dialog ${name} opened`);
    await board.confirm(leave);
  }
});
