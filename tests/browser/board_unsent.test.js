// What she types stays hers: a sentence goes on to its end, whatever happens meanwhile to what it is about.
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { REFUSAL, journey } from './board.js';
import { until } from './support.js';

/** Its letters are the page's keys: taken as commands, they would search, accept, send back and move cards. */
const [BEGINNING, REST] = [
  'Please wait a moment',
  ' and a word more/ can members read a date? A warm razor.',
];
const answerInJson = (answer) => ({ say: `\`\`\`json\n${JSON.stringify(answer)}\n\`\`\`` });

/** What the page has asked the server to change. */
function changesAskedBy(page) {
  const changes = [];
  page.on('request', (request) => {
    // The preview of a release only reads.
    if (request.method() === 'POST' && !request.url().endsWith('release/scope')) changes.push(request.url());
  });
  return changes;
}

/** Types a sentence into a field. In its middle something `happens`, of which the page may have `told`. */
async function writeWhile(board, field, happens, told) {
  const { page } = board;
  await field.click();
  await field.press('Control+a');
  await page.keyboard.type(BEGINNING);
  await happens(board);
  // The page looks now, and not when that is due.
  await page.evaluate('refresh()');
  if (told) await board.sees(told);
  await page.keyboard.type(REST);
  const { value, maxLength } = await page.evaluate(() => {
    const { value, maxLength } = document.activeElement;
    return { value, maxLength };
  });
  assert.equal(value, (BEGINNING + REST).slice(0, maxLength > 0 ? maxLength : undefined));
}

const setStatus = (key, status) => (board) =>
  board.edit(board.cardFile(key), (text) => text.replace(/status: .*/, `status: ${status}`));
const removeCard = (key) => (board) => fs.rmSync(path.join(board.hub, board.cardFile(key)));
const storePlan = (name, document) => (board) => {
  const folder = path.join(board.hub, 'cards/_files/.plan');
  fs.mkdirSync(folder, { recursive: true });
  fs.writeFileSync(
    path.join(folder, name),
    JSON.stringify({ at: '2026-01-02T00:00:00Z', by: 'bo', ...document }),
  );
};
const plan = (status) =>
  storePlan('proposal.json', {
    status,
    plan: { sections: [{ name: 'shop', title: 'Shop', cards: [{ title: 'Sell drill bits' }] }] },
  });
const proposedCards = (status, title) =>
  storePlan('breakdown-ts-18.json', { status, key: 'TS-18', cards: [{ title }] });

/** Whether the browser would ask before it closes the page. */
const asksBeforeLeaving = (page) =>
  page.evaluate(() => !dispatchEvent(new Event('beforeunload', { cancelable: true })));

/** [address, buttons to press, the field's name, what happens, what the page says of it] */
const FIELDS = [
  ['card=TS-5', [], 'Your words', setStatus('TS-5', 'Done'), 'TS-5 is no longer in review: it is Done'],
  ['card=TS-8', [], 'Your words', removeCard('TS-8'), 'There is no card TS-8 any more'],
  ['card=TS-9', ['Edit Summary'], 'Summary', removeCard('TS-9'), 'There is no card TS-9 any more'],
  [
    'card=TS-14',
    ['Edit Summary'],
    'Summary',
    (board) => board.edit(board.cardFile('TS-14'), (text) => text.replace(/^## .*Summary.*/m, '## In short')),
    'The card has no such section any more',
  ],
  ['view=plan', [], 'What is to be done?', plan('proposed'), 'A plan is ready for you'],
  ['view=plan', ['Look at the plan'], 'Title', plan('approved'), 'Somebody has decided about this plan'],
  ['card=TS-18', [], 'Summary', proposedCards('proposed', 'Gold taps'), 'There is another proposal by now'],
  [
    'card=TS-18',
    ['Show the new one'],
    'Summary',
    proposedCards('applied', 'Gold taps'),
    'Somebody has decided',
  ],
  [
    'view=settings&tab=workflow',
    [],
    'Name of Revise',
    (board) =>
      board.edit('tarnvel.yml', (text) => `${text}\nlifecycle: { transitions: { Done: [Revise] } }\n`),
    'Somebody has changed the workflow',
  ],
  [
    'view=settings',
    [],
    'Project code',
    (board) => board.edit('tarnvel.yml', (text) => text.replace(/code: TS/, 'code: TSH')),
    'Somebody has set it to “TSH” meanwhile.',
  ],
];

journey(
  'a sentence goes on to its end, though what it is about has gone',
  {
    prepare(board) {
      for (const key of ['TS-8', 'TS-9']) setStatus(key, 'To Test')(board);
      proposedCards('proposed', 'Silver taps')(board);
    },
  },
  async (board, page) => {
    const changes = changesAskedBy(page);
    for (const [i, [address, buttons, name, happens, told]] of FIELDS.entries()) {
      await board.goTo(address);
      for (const button of buttons) await board.press(button);
      const field = page.locator('main, .panel').getByLabel(name, { exact: true }).last();
      await writeWhile(board, field, happens, told);
      if (i === 0) await board.inspect('review overtaken');
      else await board.picture(told);
      assert.equal(new URL(page.url()).hash, `#${address}`);
      assert.deepEqual(changes, [], told);
    }
    await board.goTo('card=TS-5');
    await board.press('Put it on the card');
    await until('her words on the card', () => board.card('TS-5').includes(BEGINNING + REST));
    await board.press(/^History/);
    await board.sees('Remark', board.panel);
    page.complaints = page.complaints.filter((text) => !/status of 404/.test(text));
  },
);

/** [address, buttons to press, the field's name]: nothing takes these away, and nothing may take the focus. */
const OTHER_FIELDS = [
  ['', [], 'Search'],
  ['view=agent', [], 'Request to the agent'],
  ['view=agent', ['Chat'], 'Message'],
  ['view=settings&tab=labels', ['Close the chat'], 'New label'],
  ['view=settings&tab=rules', [], 'How agents work here'],
  ['view=releases&release=%2B', [], 'Version'],
  ['view=plan', ['New story'], 'Request'],
  // Its field is folded when it is empty.
  ['card=TS-13', [], 'Summary'],
];
const setSummary = (board, summary) =>
  board.edit(board.cardFile('TS-13'), (text) => text.replace(/summary: .*/, `summary: ${summary}`));

journey(
  'a sentence goes on to its end while colleagues change the cards',
  { prepare: (board) => setSummary(board, 'What I have at home') },
  async (board, page) => {
    const changes = changesAskedBy(page);
    for (const [i, [address, buttons, name]] of OTHER_FIELDS.entries()) {
      await board.goTo(address);
      for (const button of buttons) await board.press(button);
      const field = page.getByLabel(name, { exact: true }).last();
      await writeWhile(board, field, () => {
        setStatus('TS-16', ['In Progress', 'To Do'][i % 2])(board);
        if (name === 'Summary') setSummary(board, '');
      });
      assert.deepEqual(changes, [], name);
      if (buttons.includes('New story')) await board.confirm('Cancel');
      if (name === 'Search') await field.fill('');
    }

    // She has only just gone into the field when somebody else sets its value.
    await board.goTo('view=settings');
    const code = page.getByLabel('Project code');
    await code.click();
    board.edit('tarnvel.yml', (text) => text.replace(/code: TS/, 'code: TSH'));
    await until('the new code', async () => (await code.inputValue()) === 'TSH');
    await page.keyboard.type('X');
    assert.equal(await code.inputValue(), 'TSHX');
  },
);

journey('an answer is kept when the question closes', {}, async (board, page) => {
  board.plan({ ask: [{ question: 'Which day?', options: ['Saturday', 'Sunday'] }] }, { sleep: 600 });
  await board.goTo('card=TS-14');
  await board.press('Let the agent work on it');
  await board.confirm('Start');
  await page
    .getByRole('banner')
    .getByRole('button', { name: /The agent asks/ })
    .click();
  const changes = changesAskedBy(page);
  const field = page.getByLabel('Your own answer to: Which day?');
  const answerElsewhere = async () => {
    const api = board.url.replace('/hub/', '/api/hub/');
    const [{ id }] = (await (await fetch(`${api}/jobs`)).json()).jobs;
    const { question } = await (await fetch(`${api}/jobs/${id}`)).json();
    const reply = await fetch(`${api}/jobs/${id}/answer`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ id: question.id, answers: { 'Which day?': 'Sunday' }, actor: 'bo' }),
    });
    assert.ok(reply.ok);
  };
  await writeWhile(board, field, answerElsewhere, 'This question is closed');
  await board.inspect('question closed');
  await page.keyboard.press('Control+Enter');
  assert.deepEqual(changes, []);
  await board.press('Close');
  await page.getByRole('complementary', { name: 'Question of the agent' }).waitFor({ state: 'detached' });
  assert.ok(!(await asksBeforeLeaving(page)));
});

journey(
  'her first words stay when the first story arrives',
  {
    prepare(board) {
      for (const section of ['lending', 'members'])
        fs.rmSync(path.join(board.hub, 'cards', section), { recursive: true });
    },
  },
  async (board, page) => {
    const changes = changesAskedBy(page);
    const field = page.getByLabel('What shall be built first?');
    const fileStory = () =>
      board.machine.run(
        '--hub',
        board.hub,
        'card',
        'new',
        '--type',
        'story',
        '--section',
        'lending',
        '--task',
        'Pay',
      );
    await writeWhile(board, field, fileStory, 'is on the board: Pay');
    assert.deepEqual(changes, []);
    await board.inspect('first story');
    await board.press('Show the board');
    await board.sees('Not planned yet');
    await board.goTo('view=plan');
    assert.equal(await page.getByLabel('What is to be done?').inputValue(), BEGINNING + REST);
  },
);

journey('no letter is a command after a field that has left the page', {}, async (board, page) => {
  await board.goTo('card=TS-5');
  const field = board.panel.getByLabel('Your words');
  await field.click();
  setStatus('TS-5', 'Done')(board);
  await field.waitFor({ state: 'detached' });
  await page.keyboard.type(REST);
  assert.equal(new URL(page.url()).hash, '#card=TS-5');
  assert.equal(await page.getByRole('dialog').count(), 0);
  await page.keyboard.press('Escape');
  // The first press may still lead to the card itself, which the page takes for one that waits.
  await board.pressUntil('w', 'the keys to work again', () => !page.url().endsWith('TS-5'));

  // Whoever goes back has left her field by herself.
  await board.goTo('layout=list');
  await board.goTo('card=TS-14');
  await board.panel.getByLabel('Title').click();
  await page.goBack();
  await board.panel.waitFor({ state: 'detached' });
  await page.keyboard.press('w');
  await board.panel.waitFor();
});

journey('Enter ends a word that is being composed, and opens nothing', {}, async (board, page) => {
  const search = page.getByLabel('Search');
  await search.fill('TS-5');
  await page.getByRole('option', { name: /TS-5/ }).first().waitFor();
  const press = (isComposing) =>
    search.evaluate(
      (element, composes) =>
        element.dispatchEvent(
          new KeyboardEvent('keydown', { key: 'Enter', isComposing: composes, bubbles: true }),
        ),
      isComposing,
    );
  await press(true);
  assert.equal(await board.panel.count(), 0);
  await press(false);
  await board.panel.waitFor();
});

journey(
  'work that was begun is not lost with the page',
  { prepare: plan('proposed') },
  async (board, page) => {
    proposedCards('proposed', 'Silver taps')(board);
    const begin = async (address, ...steps) => {
      await board.goTo(address);
      assert.ok(!(await asksBeforeLeaving(page)), address);
      for (const step of steps) await step();
      assert.ok(await asksBeforeLeaving(page), address);
    };
    const untick = (name) => () => page.getByLabel(name).uncheck();
    await begin('view=plan', untick('Create “Sell drill bits”'));
    await untick('Create “Sell drill bits”');
    await page.getByLabel('Create “Sell drill bits”').check();

    await begin('card=TS-18', untick('Create “Silver taps”'));
    await page.getByLabel('Create “Silver taps”').check();

    await begin('view=settings&tab=workflow', untick('From Done to Revise'));
    await board.press('Undo my changes');

    await begin('card=TS-6', async () => {
      await board.press('Add cards');
      await board.dialog.getByLabel('Title').fill('Reserve by the week');
    });
    await board.confirm('Cancel');
    assert.ok(!(await asksBeforeLeaving(page)));
    await board.press('Take back');
    assert.equal(await board.dialog.getByLabel('Title').inputValue(), 'Reserve by the week');
    await board.confirm('Cancel');

    await page.goto(new URL('/#view=new', page.url()).href);
    await board.press('Continue');
    await page.getByLabel('Name of the project').fill('Harbour');
    await board.press('Continue');
    await board.sees('What is there already?');
    assert.ok(await asksBeforeLeaving(page));
    for (const button of ['Back', 'Back', 'Cancel']) await board.press(button);
    await board.sees('What you wrote is put aside');
    await page.keyboard.press('z');
    await page.locator('#wizard-title').click();
    // By now there is nothing to take back.
    await page.keyboard.press('z');
    await board.press('Continue');
    assert.equal(await page.getByLabel('Name of the project').inputValue(), 'Harbour');
    assert.ok(await asksBeforeLeaving(page));
  },
);

journey('no word vanishes while something is being saved', {}, async (board, page) => {
  const letGo = await board.holdBack('**/hierarchy');
  await board.press('New story');
  await board.dialog.getByLabel('Title').fill('Pay online');
  const request = board.dialog.getByLabel('Request');
  await request.fill(BEGINNING);
  await request.press('Control+Enter');
  await page.keyboard.type(REST);
  letGo();
  await board.sees(BEGINNING, board.panel);
  await board.sees('What you wrote meanwhile is put aside');
  await board.press('Take back');
  assert.equal(await request.inputValue(), BEGINNING + REST);

  // Who closes it too early hears of a refusal all the same.
  await board.refusing('POST', '**/hierarchy', async () => {
    const refuse = await board.holdBack('**/hierarchy');
    await request.press('Control+Enter');
    await page.keyboard.press('Escape');
    await board.dialog.waitFor({ state: 'detached' });
    refuse();
    await board.sees(REFUSAL);
  });
  await board.press('New story');
  assert.equal(await request.inputValue(), BEGINNING + REST);
  await board.confirm('Cancel');

  // The answer to what she has cancelled by then leaves alone what she writes next.
  const answer = await board.holdBack('**/hierarchy');
  await board.press('New story');
  await board.dialog.getByLabel('Title').fill('Pay at the desk');
  await request.fill(REST);
  await request.press('Control+Enter');
  await page.keyboard.type(' Soon.');
  await board.confirm('Cancel');
  await board.press('New story');
  await request.fill(BEGINNING);
  answer();
  await board.sees(REST, board.panel);
  await board.confirm('Cancel');
  await board.press('Take back');
  assert.equal(await request.inputValue(), BEGINNING);
  await board.confirm('Cancel');

  // The same holds for the sections of a card.
  await board.goTo('card=TS-9');
  const saveSection = await board.holdBack('**/sections');
  const editor = board.panel.locator('.editor textarea');
  await board.press('Edit Summary', board.panel);
  await editor.fill('For the desk.');
  for (const name of ['Save', 'Cancel', 'Edit Summary']) await board.press(name, board.panel);
  await editor.fill(BEGINNING);
  saveSection();
  await until('the first words', () => board.card('TS-9').includes('For the desk.'));
  await editor.press('Control+Enter');
  await board.sees('This section was changed while you were writing.', board.panel);
  await page.evaluate('refresh()');
  assert.equal(await editor.inputValue(), BEGINNING);

  // A single line takes nothing more: what stands in it when it closes is what was saved.
  await board.goTo('view=settings');
  const saveLine = await board.holdBack('**/section');
  await board.press('New section');
  const name = board.dialog.getByLabel('Name');
  await name.fill('Garden');
  await name.press('Enter');
  await page.keyboard.type(REST);
  assert.equal(await name.inputValue(), 'Garden');
  saveLine();
  await name.waitFor({ state: 'detached' });
  await board.sees('Garden', page.locator('main'));

  // The next of several labels can be typed at once.
  await board.goTo('view=settings&tab=labels');
  const saveLabel = await board.holdBack('**/labels');
  const label = page.getByLabel('New label');
  await label.fill('shop');
  await label.press('Enter');
  await page.keyboard.type('garden');
  saveLabel();
  await until('the second label to stand alone', async () => (await label.inputValue()) === 'garden');
});

journey(
  'two stories keep their proposed cards, and the agent hears of her changes',
  { prepare: proposedCards('proposed', 'Silver taps') },
  async (board, page) => {
    board.plan(answerInJson({ cards: [{ title: 'A shelf for returned tools' }] }));
    await board.goTo('card=TS-15');
    await board.press('Ask the agent', board.panel);
    await board.choose('Propose cards…');
    await board.confirm('Start');
    await page.getByLabel('Create “A shelf for returned tools”').waitFor();
    assert.equal(await page.locator('.waits', { hasText: 'Cards proposed' }).count(), 2);

    await board.goTo('card=TS-18');
    const title = board.panel.locator('.proposal').getByLabel('Title');
    await title.fill('Copper taps');
    board.plan(answerInJson({ cards: [{ title: 'Copper taps, polished' }] }));
    await board.press('Ask for changes');
    await board.dialog.getByLabel('What should be different?').fill('Make them shine.');
    await board.confirm('Start');
    await page.getByLabel('Create “Copper taps, polished”').waitFor();
    assert.ok(/I have changed your proposal.*Copper taps/.test(board.agentLog()));

    await board.press('Discard', board.panel);
    await board.sees('Discard these cards?');
    await board.confirm('Discard');
    await board.goTo('card=TS-15');
    await board.press('Create 1 card');
    await board.sees('A shelf for returned tools', board.panel.locator('.children'));
  },
);
