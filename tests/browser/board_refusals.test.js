// A form that is refused says why, and keeps what was typed.
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { journey } from './board.js';

/** Name, address, the field, what is typed, the button, and the server's own refusal where there is one. */
const FORMS = [
  ['agent', 'view=agent', 'Request to the agent', 'Take the next card', 'Start'],
  ['plan', 'view=plan', 'What is to be done?', 'We repair tools ourselves.', 'Propose a plan'],
  ['new release', 'view=releases&release=%2B', 'Version', 'v 1/0', 'Write the release note', /tag/],
  ['settings', 'view=settings', 'Project code', '1 !', 'Save', /code/],
  [
    'workflow',
    'view=settings&tab=workflow',
    'Name of Done',
    'To Do',
    'Save the workflow',
    /of one status only/,
  ],
  ['task types', 'view=settings&tab=types', 'New task type', 'Chore', 'Add'],
  ['labels', 'view=settings&tab=labels', 'New label', 'printer', 'Add'],
  ['rules', 'view=settings&tab=rules', /./, 'Ask before you add a library.', 'Save'],
];

journey('a form that is refused says why, and keeps what was typed', {}, async (board, page) => {
  const refuse = async (name, place, label, typed, button, refusal) => {
    const input = await place.getByRole('textbox', { name: label }).first().elementHandle();
    await input.fill(typed);
    await board.refused(name, place.getByRole('button', { name: button, exact: true }), place, refusal);
    assert.equal(await input.inputValue(), typed);
  };
  for (const [name, address, ...rest] of FORMS) {
    await board.goTo(address);
    await refuse(name, page.getByRole('main'), ...rest);
  }
  await board.goTo('card=TS-14');
  await board.press('Edit Summary');
  await refuse('card', board.panel.locator('.editor'), 'Summary', 'A week more, once.', 'Save');
  await board.press('Close the card');

  // Else the next agent's job would take the words back.
  const notes = board.machine.path('registry/request-edits');
  fs.rmSync(notes, { recursive: true, force: true });
  fs.writeFileSync(notes, '');
  await board.goTo('card=TS-2');
  await board.press('Edit Request');
  const editor = board.panel.locator('.editor');
  await refuse('request', editor, 'Request', 'In our own words.', 'Save', /nothing was saved/i);
  page.complaints = page.complaints.filter((text) => !/status of 500/.test(text));
  assert.doesNotMatch(board.card('TS-2'), /In our own words/);
  await board.press('Close the card');
  await board.press('Chat');
  await refuse('chat', page.locator('.chat'), 'Message', 'What is late?', 'Send');
});

journey('where there is no agent, what needs one says so', { agent: false }, async (board) => {
  await board.goTo('card=TS-18');
  await board.press('Let the agent propose them');
  await board.press('Start');
  await board.sees('This needs an agent, and there is none on this computer yet.', board.dialog);
});
