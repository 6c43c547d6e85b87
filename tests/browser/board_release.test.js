// A release and its guide, from the first draft to the publication.
import assert from 'node:assert/strict';
import path from 'node:path';
import { journey } from './board.js';

const RELEASE = 'view=releases&release=v1.0';

journey('a release and its guide are written, read, accepted and published', {}, async (board, page) => {
  board.plan(board.fillsDraft('REL-v1.0', 'Tools are lent at the desk.'), { say: 'Written.' });
  await board.goTo('view=releases');
  await board.press('New release');
  await page.getByLabel('Version').fill('v1.0');
  assert.ok(await page.getByLabel('Include TS-4').isChecked());
  assert.ok(!(await page.getByLabel('Include TS-5').isChecked()), 'nobody has accepted it yet');
  await board.inspect('new release');
  await board.press('Write the release note');
  await board.press('Review');
  await board.accept('REL-v1.0');
  await board.goTo(RELEASE);
  await board.inspect('release');
  await board.press('Publish');
  await board.confirm('Publish');
  await board.sees('Went live on');
  await board.inspect('release published');
  assert.match(board.read('releases/v1.0/index.md'), /Tools are lent at the desk/);
  assert.match(board.card('TS-4'), /releasedIn: \["?v1\.0/);
  assert.doesNotMatch(board.card('TS-5'), /releasedIn/);

  const guide = page.getByRole('group', { name: 'User guide' });
  board.plan(
    { run: `dovrask --hub '${board.hub}' guide stage v1.0 --new desk --title 'At the desk'` },
    {
      write: path.join(board.hub, 'cards/_files/guide-v1.0/chapters/desk.md'),
      text: '# At the desk\n\nPress **Lend**.\n',
    },
    { run: `dovrask --hub '${board.hub}' guide diff v1.0` },
    board.fillsDraft('GUIDE-v1.0', 'A chapter on the desk.'),
    { say: 'Written.' },
  );
  await board.press('Write', guide);
  await board.confirm('Start');
  await board.press('Review');
  await board.panel.getByText('Press Lend.').scrollIntoViewIfNeeded();
  await board.inspect('guide');
  await board.accept('GUIDE-v1.0');
  await board.goTo(RELEASE);
  await board.press('Publish the guide');
  await board.tryDialog('publish the guide');
  await board.press('Publish the guide');
  await board.confirm('Publish');
  await board.sees('Published', guide);
  assert.match(board.read('guide/desk.md'), /Press \*\*Lend/);

  await page.getByRole('link', { name: 'All releases' }).click();
  await page.getByLabel('Search the published').fill('lent desk');
  await board.sees('Tools are lent at the desk');
  await board.inspect('releases searched');
});
