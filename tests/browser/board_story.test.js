// A request with a picture, from the first word to its cards.
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { PNG, journey } from './board.js';
import { until } from './support.js';

const answerInJson = (answer) => ({ say: `\`\`\`json\n${JSON.stringify(answer)}\n\`\`\`` });

journey('a story with a pasted image is planned by the agent', {}, async (board, page) => {
  await board.press('New story');
  await board.dialog.getByLabel('Title').fill('Book the workshop');
  const words = board.dialog.getByLabel('Request');
  await words.fill('People want the bench on Saturdays.');
  assert.ok(
    await board.pasteImage(words, { 'text/plain': 'A table', 'text/html': '<table>' }),
    'words stay words',
  );
  await board.pasteImage(words);
  await board.sees(/pasted-\d+\.png/, board.dialog);
  await board.inspect('new story');
  await board.confirm('Create story');
  await board.sees('People want the bench on Saturdays.', board.panel.locator('.request'));
  await until('the image', () =>
    board.panel.locator('.attachment img').evaluate((image) => (image.scrollIntoView(), image.naturalWidth)),
  );
  const [image, another] = fs.readdirSync(path.join(board.hub, 'cards/_files/ts-20'));
  assert.equal(another, undefined);
  assert.equal(fs.readFileSync(path.join(board.hub, 'cards/_files/ts-20', image), 'base64'), PNG);

  board.plan(
    {
      run: `dovrask --hub '${board.hub}' card new --parent TS-20 --hours 3 --task 'A calendar for the bench'`,
    },
    { say: 'Planned.' },
  );
  await board.press('More actions', board.panel);
  await board.choose('Plan and create cards…');
  await board.confirm('Start');
  // First what is soon gone.
  await board.sees('Planning TS-20: done');
  await board.sees('A calendar for the bench', board.panel);

  board.plan(
    answerInJson({
      cards: [
        { title: 'List the trained members', hours: 2, summary: 'Ines keeps the list.' },
        { title: 'Gold taps', hours: 8 },
      ],
      note: 'Two more, if you like.',
    }),
  );
  await board.press('Ask the agent', board.panel);
  await board.choose('Propose cards…');
  await board.confirm('Start');
  await page.getByLabel('Create “Gold taps”').uncheck();
  await board.inspect('proposed cards');
  await board.press('Ask for changes');
  await board.tryDialog('another proposal', { 'What should be different?': 'Nothing golden.' });
  await board.refused(
    'proposed cards',
    board.panel.getByRole('button', { name: 'Create 1 card' }),
    board.panel,
  );
  await board.press('Create 1 card');
  await board.sees('List the trained members', board.panel.locator('.children'));
  assert.match(board.card('TS-22'), /Ines keeps the list/);
  assert.ok(!fs.existsSync(path.join(board.hub, board.cardFile('TS-23'))));
});
