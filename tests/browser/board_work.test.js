// From a new hub to a published release, with the agent.
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { PNG, journey } from './board.js';
import { until } from './support.js';

const QUESTION = {
  question: 'Who may book the workshop?',
  header: 'Booking',
  options: [
    { label: 'All members', description: 'Simple, and full on Saturdays' },
    { label: 'Only trained members', description: 'Needs a list of them' },
  ],
};
const answerInJson = (answer) => ({ say: `\`\`\`json\n${JSON.stringify(answer)}\n\`\`\`` });

journey(
  'the wizard makes a hub, whose cards need their evidence',
  { example: false, agent: false },
  async (board, page) => {
    await board.press('New hub');
    await page.getByText('Recurring checklist').click();
    for (const [label, text] of [
      ['Legal name', 'Kettle Lane e.V.'],
      ['Country', 'DE'],
      ['Period', '2026'],
    ])
      await page.getByLabel(label).fill(text);
    await board.inspect('wizard 1');
    await board.press('Continue');
    await page.getByLabel('Name of the project').fill('Year End');
    assert.equal(await page.getByLabel('Short name').inputValue(), 'year-end');
    await page.getByLabel('Short name').fill('Year End!');
    await page.getByLabel('Folder').fill(board.machine.path('home'));
    await board.press('Continue');
    await board.sees('No repository lies in that folder.');
    await board.inspect('wizard 3');
    await board.press('Continue');
    await board.press('Add a person');
    await page.keyboard.type('Ines');
    await page.getByLabel('Sign-ins').fill('bank: hunter2');
    await board.inspect('wizard 4');
    await board.press('Create the hub');

    await board.sees('The project id must be');
    await board.inspect('wizard 2 refusing');
    await page.getByLabel('Short name').fill('year-end');
    for (const name of ['Continue', 'Continue', 'Create the hub']) await board.press(name);
    await board.sees('Year End is ready');
    await board.inspect('wizard 5');
    await page.getByRole('link', { name: 'Open the board' }).click();
    await board.sees('No cards yet');
    await board.inspect('board empty');
    assert.doesNotMatch(await page.evaluate(() => JSON.stringify([localStorage, sessionStorage])), /hunter2/);
    board.hub = board.machine.path(
      'home',
      fs.readdirSync(board.machine.path('home')).find((name) => /year/i.test(name)),
    );
    assert.match(
      board.read('tarnvel.yml'),
      /legal_name: "?Kettle Lane e\.V\.[^]*Ines|Ines[^]*legal_name: "?Kettle Lane e\.V\./,
    );

    await board.press('New job');
    await board.dialog.getByLabel('Title').fill('Close the books');
    await board.confirm('Create job');
    await board.press('Add cards', board.panel);
    await board.dialog.getByLabel('Title').fill('Count the cash');
    await board.confirm('Add');
    await board.panel.getByRole('link', { name: /Count the cash/ }).click();
    await board.panel.locator('.box').last().click();
    await board.panel.getByRole('img', { name: 'done' }).waitFor();
    assert.match(board.card('YEAREND-2'), /- \[ \] The documents[^]*- \[x\] The proof/);
    const handOver = async () => {
      await page.locator('#set-status').click();
      await board.choose('To Review');
    };
    await handOver();
    await board.sees('This is missing.', board.panel);
    await board.inspect('evidence missing');
    await page.getByLabel('Proof').fill('cash-count.pdf');
    await page.keyboard.press('Enter');
    await board.sees('Proof: cash-count.pdf', board.panel);
    await handOver();
    await board.sees('Is this what you asked for?');

    await board.goTo('view=agent');
    await page.getByLabel('Request to the agent').fill('Prepare the filing');
    await board.press('Start');
    await board.sees('queued in the inbox');
    assert.match(board.read('cards/_inbox.md'), /Prepare the filing/);
  },
);

journey('a story with a pasted image is planned by the agent, who asks first', {}, async (board, page) => {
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
    { say: 'I read the lending rules.' },
    { ask: [QUESTION] },
    {
      run: `dovrask --hub '${board.hub}' card new --parent TS-20 --hours 3 --task 'A calendar for the bench'`,
    },
    { say: 'Planned.' },
  );
  await board.press('Ask the agent', board.panel);
  await board.choose('Plan and create cards…');
  await board.confirm('Start');
  await page.getByLabel('Only trained members').check();
  await board.inspect('question');
  const question = page.locator('.question');
  await board.refused('question', question.getByRole('button', { name: 'Answer' }), question);
  await board.press('Answer');
  await board.sees('A calendar for the bench', board.panel);
  assert.match(board.agentLog(), /"Who may book the workshop\?": ?"Only trained members"/);
  await board.sees('Planning TS-20 is done');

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

journey('a story without cards is planned with two presses', {}, async (board, page) => {
  board.plan(answerInJson({ cards: [{ title: 'Take card payments' }] }));
  await page.getByRole('link', { name: /Not planned yet/ }).click();
  await board.press('Propose cards', board.panel);
  await board.confirm('Start');
  await page.getByLabel('Create “Take card payments”').waitFor();
  assert.equal(await page.locator('.waits', { hasText: 'TS-18' }).count(), 1);
});

journey('a changed request is judged, and its plan kept', {}, async (board) => {
  board.plan(
    answerInJson({
      cards: [{ key: 'TS-8', outdated: true, why: 'It offers whole days only.' }],
      summary: 'One card is affected.',
    }),
  );
  await board.goTo('card=TS-6');
  await board.press('Edit Acceptance (business)');
  await board.panel.locator('.editor textarea').fill('- Members can reserve by the hour');
  await board.press('Save');
  await board.sees('Members can reserve by the hour', board.panel.locator('.added'));
  await board.sees('It offers whole days only.', board.panel);
  await board.inspect('scope verdict');
  await board.press('Keep the plan');
  await board.sees('The plan of TS-6 stays');
  assert.doesNotMatch(board.card('TS-6'), /^ {2}scope:/m);
});

journey('a proposed plan is changed before it is approved', {}, async (board, page) => {
  board.plan(
    answerInJson({
      sections: [
        {
          name: 'repairs',
          title: 'Repairs',
          cards: [
            { title: 'List broken tools', hours: 3, summary: 'For the repair evening.' },
            { title: 'Order spare parts', depends: ['List broken tools'] },
          ],
        },
        { name: 'shop', title: 'Shop', cards: [{ title: 'Sell drill bits' }] },
      ],
    }),
  );
  await board.goTo('view=plan');
  await page.getByLabel('What is to be done?').fill('We repair tools ourselves.');
  await board.press('Add material');
  await page.getByLabel('Place').selectOption('repo:toolshed');
  await page.getByLabel('loans.py').check();
  await board.inspect('material');
  await board.confirm('Use 1 file');
  await board.press('Propose a plan');
  await page.getByLabel('Title', { exact: true }).first().fill('Show broken tools');
  await board.inspect('proposed plan');
  await board.press('Leave out Shop');
  await board.refused('proposed plan', page.getByRole('button', { name: /^Approve/ }), page);
  await board.press('Approve and create 2 cards');
  await board.tile('TS-21').getByText('Needs TS-20').waitFor();
  assert.match(board.card('TS-20'), /Show broken tools/);
  assert.match(board.agentLog(), /loans\.py/);
  assert.doesNotMatch(board.read('tarnvel.yml'), /Shop/);
});

journey('the chat is steered and stopped', {}, async (board, page) => {
  const chat = page.getByRole('complementary', { name: 'Chat' });
  const say = async (text) => {
    await page.locator('#chat-message').fill(text);
    await page.keyboard.press('Enter');
  };
  board.plan({ say: 'Two cards are **late**.' }, { sleep: 600 });
  await board.press('Chat');
  await say('What is late?');
  await board.sees('Two cards are late.', chat);
  await say('Only the desk, please');
  await board.sees('Remark by ines', chat);
  await board.inspect('chat');
  await until('the remark', () => board.agentLog().includes('Only the desk, please'));
  await board.press('Stop');
  await board.sees('stopped', chat);

  board.plan({ say: 'Nothing else.' });
  await chat.getByRole('button', { name: 'Send', exact: true }).waitFor();
  await say('And now?');
  await board.sees('Nothing else.', chat);
  assert.equal(await chat.getByText('What is late?').count(), 1);
  await board.press('Start afresh');
  await board.confirm('Start afresh');
  await board.sees('Ask anything about this project');
});

journey('a release and its guide are written, read, accepted and published', {}, async (board, page) => {
  board.plan(board.fillsDraft('REL-v1.0', 'Tools are lent at the desk.'), { say: 'Written.' });
  await board.goTo('view=releases');
  await board.press('New release');
  await page.getByLabel('Version').fill('v1.0');
  await page.getByLabel('Include TS-5').uncheck();
  await board.inspect('new release');
  await board.press('Write the release note');
  await board.press('Review');
  await board.press('Accept', board.panel);
  await board.confirm('Accept');
  await board.press('Close the card');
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
  await board.press('Review', guide);
  await board.panel.getByText('Press Lend.').scrollIntoViewIfNeeded();
  await board.inspect('guide');
  await board.press('Accept', board.panel);
  await board.confirm('Accept');
  await board.press('Close the card');
  await board.press('Publish', guide);
  await board.tryDialog('publish the guide');
  await board.press('Publish', guide);
  await board.confirm('Publish');
  await board.sees('Published', guide);
  assert.match(board.read('guide/desk.md'), /Press \*\*Lend/);

  await page.getByRole('link', { name: 'All releases' }).click();
  await page.getByLabel('Search the published').fill('lent desk');
  await board.sees('Tools are lent at the desk');
  await board.inspect('releases searched');
});

journey(
  'a task type is renamed on its cards, and a file replaced only when asked',
  {},
  async (board, page) => {
    await board.goTo('view=settings&tab=types');
    await page.getByLabel('New task type').fill('Chore');
    await board.press('Add');
    await board.sees('Chore');
    await board.goTo('view=settings&tab=types&card=TS-14');
    await page.locator('#set-issueType').selectOption('Chore');
    await board.sees('Task type: Chore', board.panel);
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
    await board.press('Upload');
    await board.sees('There is a file prices.md already.');
    assert.equal(board.read('cards/_files/prices.md'), 'old');
    await board.inspect('upload refusing');
    await board.confirm('Replace it');
    assert.equal(board.read('cards/_files/prices.md'), 'new');
  },
);

journey('the knowledge base is built and reviewed, and a failed job says why', {}, async (board, page) => {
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

  board.plan({ say: 'Starting on it.' }, { exit: 3 });
  await board.goTo('card=TS-14');
  await board.press('Let the agent work on it');
  await board.confirm('Start');
  await board.goTo('view=agent');
  await board.sees('The agent ended without an answer (exit 3)');
  await board.inspect('failed job');
  assert.match(board.agentLog(), /implement-ai-card playbook for TS-14/);
});
