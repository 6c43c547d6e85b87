// Every dialog as it opens, and then filled in and refused: it says why, and keeps what was typed.
import fs from 'node:fs';
import path from 'node:path';
import { journey } from './board.js';

/**
 * Each is a name, an address, the steps from there (names of buttons and of menu entries, or functions), and
 * what `tryDialog` takes.
 */
async function tryDialogs(board, dialogs) {
  for (const [name, address, steps, typed, refusal] of dialogs) {
    await board.goTo(address);
    for (const step of steps) {
      if (typeof step === 'function') await step(board);
      else await ((await board.page.getByRole('menu').count()) ? board.choose(step) : board.press(step));
    }
    await board.tryDialog(name, typed, refusal);
  }
}

const WORDS = 'People want the bench on Saturdays, and nobody should have to queue for it.';

function addLooseCard(board) {
  fs.mkdirSync(path.join(board.hub, 'cards/members/newsletter'));
  fs.writeFileSync(
    path.join(board.hub, 'cards/members/newsletter/ts-40.md'),
    '---\ncard:\n  key: TS-40\n  task: Write the first letter\n  status: To Do\n---\n',
  );
}

journey('the dialogs of cards and stories', { prepare: addLooseCard }, (board) =>
  tryDialogs(board, [
    ['accept', 'card=TS-5', ['Accept']],
    ['accept from a link', 'card=TS-5&do=accept&by=Olga&note=Fine', [], { 'Your comment': 'Fine now' }],
    ['send back', 'card=TS-5', ['Send back'], { 'What has to change?': 'The button is too small.' }],
    ['confirm', 'card=TS-19', ['Confirm'], { Assignee: 'mira', Estimate: '2' }],
    ['hand over', 'card=TS-14', ['Let the agent work on it']],
    ['whole text', 'card=TS-14', ['More actions', 'Edit the whole text…'], { 'Text of the card': WORDS }],
    ['put under', 'card=TS-14', ['More actions', 'Put under…']],
    ['new story', '', ['New story'], { Title: 'Book the workshop', Request: WORDS, Key: 'TS-5' }, /TS-5/],
    ['new epic', 'view=hierarchy', ['New epic'], { Title: 'The workshop', Request: WORDS }],
    [
      'promote',
      'view=hierarchy',
      [/Actions for newsletter/i, 'Give it a card of its own…'],
      { Request: WORDS },
    ],
    ['delete', 'card=TS-6', ['More actions', 'Delete…']],
    ['add cards', 'card=TS-6', ['Add cards'], { Title: 'Cancel a reservation', Hours: '2' }],
    [
      'add cards to an epic',
      'card=TS-1',
      ['Add cards'],
      { Title: 'Print a label', Story: 'Label the tools' },
    ],
    ['read back', 'card=TS-18', ['Ask the agent', 'Read the request back…']],
    ['propose', 'card=TS-18', ['Ask the agent', 'Propose cards…'], { 'Anything it should know?': WORDS }],
    ['plan a story', 'card=TS-18', ['Ask the agent', 'Plan and create cards…']],
    ['check the plan', 'card=TS-15', ['Let the agent check them']],
    ['plan anew', 'card=TS-15', ['Plan anew']],
  ]),
);

const pickFile = ({ page }) =>
  page
    .locator('input[type=file]')
    .setInputFiles({ name: 'prices.md', mimeType: 'text/markdown', buffer: Buffer.from('Drill: 2') });

const MATERIAL = 'view=knowledge&tab=material';

const fileBug = (board) =>
  board.edit(board.cardFile('TS-9'), (text) => text.replace(/issueType: .*/, 'issueType: Bug'));

journey('the dialogs of knowledge, files and settings', { prepare: fileBug }, (board) =>
  tryDialogs(board, [
    ['add to a section', 'view=plan', ['Add cards to Lending desk'], { 'What is to be done?': WORDS }],
    ['build knowledge', 'view=knowledge', [/^(Build|Update) knowledge/]],
    ['work material in', MATERIAL, ['Work it in'], { Anything: 'The first evening was a holiday.' }],
    ['mark as seen', MATERIAL, [/^Mark as seen/], { Note: 'Nothing new in it' }],
    ['add by path', MATERIAL, ['Add by path'], { 'Its full path': '/nowhere/prices.md' }, /nowhere/],
    ['remove material', MATERIAL, [/^Remove /]],
    ['upload', 'view=files', [pickFile], { 'What it is': 'What tools cost', Folder: 'desk' }],
    ['new section', 'view=settings', ['New section'], { Name: 'Workshop' }],
    ['rename a section', 'view=settings', ['Rename Lending desk'], { Name: 'The desk' }],
    ['move cards', 'view=settings&tab=workflow', ['Actions for Done', 'Move its cards…']],
    ['rename a type', 'view=settings&tab=types', ['Rename Bug'], { Name: 'Task' }, /Task/],
    ['remove a type', 'view=settings&tab=types', ['Remove Bug']],
    ['rename a label', 'view=settings&tab=labels', ['Rename mail'], { Name: 'tablet' }, /tablet/],
    ['remove a label', 'view=settings&tab=labels', ['Remove mail']],
    ['fresh chat', '', ['Chat', 'Start afresh']],
  ]),
);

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
  await board.press('Accept', board.panel);
  await board.confirm('Accept');
  await tryDialogs(board, [['publish', release, ['Publish']]]);
});

function breakFiles(board) {
  fs.writeFileSync(path.join(board.hub, 'cards/members/broken.md'), '---\ncard: [\n---\n');
  fs.writeFileSync(path.join(board.hub, 'cards/members/zz-copy.md'), board.card('TS-14'));
  board.edit(board.cardFile('TS-8'), (text) => text.replace(/status: .*/, 'status: To Test'));
}

journey('the dialogs that change nothing in the hub', { prepare: breakFiles }, async (board) => {
  for (const [name, address, button, text, leave] of [
    ['waiting', '', 'Show all', 'Not planned yet', 'Close'],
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
