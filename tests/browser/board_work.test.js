// What agents read, and the words that the project uses.
import assert from 'node:assert/strict';
import path from 'node:path';
import { journey } from './board.js';
import { until } from './support.js';

journey(
  'a task type is renamed on its cards, and a file replaced only when asked',
  {},
  async (board, page) => {
    await board.goTo('view=settings&tab=types');
    await page.getByLabel('New task type').fill('Chore');
    await board.press('Add');
    await board.sees('Chore');
    await board.goTo('view=settings&tab=types&card=TS-14');
    await board.press(/more fields/, board.panel);
    await page.locator('#set-issueType').click();
    await board.choose('Chore');
    await until('the new type', () => /issueType: "?Chore/.test(board.card('TS-14')));
    await board.press('Close the card');
    await board.press('Rename Chore');
    await page.keyboard.type('Upkeep');
    await board.confirm('Rename');
    assert.match(board.card('TS-14'), /issueType: "?Upkeep/);
    assert.doesNotMatch(board.read('tarnvel.yml'), /Chore/);

    await board.goTo('view=files');
    const upload = (text) =>
      page
        .locator('input[type=file]')
        .setInputFiles({ name: 'prices.md', mimeType: 'text/markdown', buffer: Buffer.from(text) });
    await upload('old');
    await board.confirm('Upload');
    await page.getByRole('link', { name: 'prices.md' }).waitFor();
    await upload('new');
    await board.dialog.getByLabel('What it is').fill('Prices of this year');
    await page.keyboard.press('Escape');
    await board.dialog.waitFor({ state: 'detached' });
    await upload('new');
    assert.equal(await board.dialog.getByLabel('What it is').inputValue(), 'Prices of this year');
    await board.press('Upload');
    await board.sees('There is a file prices.md already.');
    await board.confirm('Cancel');
    await board.press('Take back');
    await board.press('Upload');
    await board.sees('There is a file prices.md already.');
    assert.equal(board.read('cards/_files/prices.md'), 'old');
    await board.inspect('upload refusing');
    await board.confirm('Replace it');
    assert.equal(board.read('cards/_files/prices.md'), 'new');
  },
);

journey('the knowledge base is built and reviewed', {}, async (board, page) => {
  board.plan(
    {
      write: path.join(board.hub, 'docs/desk.md'),
      text: '# The desk\n\nVolunteers wear gloves. See [the rules](lending-rules.md#x).\n',
    },
    { say: 'Worked in.' },
  );
  await board.goTo('view=knowledge&tab=material');
  await board.press('Work it in');
  await board.confirm('Start');
  await page.getByText('Waiting to be worked in').waitFor({ state: 'detached' });
  await board.goTo('view=knowledge&doc=desk.md');
  await board.sees('Volunteers wear gloves.');
  await board.inspect('knowledge to review');
  await board.press('Accept');
  await board.sees('Accepted');
  await page.getByRole('link', { name: 'the rules' }).click();
  await page.getByRole('article', { name: 'lending-rules.md' }).waitFor();
});
