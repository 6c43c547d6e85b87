// Every view filled, empty and refusing: free of barriers in light and dark, and no wider than a telephone.
import assert from 'node:assert/strict';
import { REFUSAL, journey } from './board.js';

/** Sights are a name, an address, a text that shows when it is drawn, and buttons that open a menu. */
async function tour(board, state, sights) {
  for (const [name, address, text, ...buttons] of sights) {
    await board.goTo(address);
    for (const button of buttons) await board.press(button);
    await board.sees(text);
    await board.inspect(`${name} ${state}`);
    if (buttons.length) await board.page.keyboard.press('Escape');
  }
}

const goHome = (board) => board.page.goto(new URL('/', board.url).href);

journey('the views of a hub with work in it', {}, async (board) => {
  await tour(board, 'filled', [
    ['board', '', 'Waiting for you'],
    ['filter menu', 'assignee=mira', 'Any', 'Assignee: mira'],
    ['tile menu', '', 'Move to', 'Actions for TS-8'],
    ['hub menu', '', 'All hubs', 'Hub: Toolshed'],
    ['list', 'layout=list', 'Lend without the paper book'],
    ['card in review', 'card=TS-5', 'Handed over by tomas'],
    ['card sent back', 'card=TS-13', 'Sent back by'],
    ['card menu', 'card=TS-7', 'Edit the whole text…', 'More actions'],
    ['label menu', 'card=TS-9', 'Manage labels…', 'Labels: tablet'],
    ['changed story', 'card=TS-15', 'Nobody has checked them yet'],
    ['epic', 'card=TS-1', 'Ask the agent'],
    ['draft', 'card=TS-19', 'Nobody works on a draft.'],
    ['hierarchy', 'view=hierarchy', 'Members help themselves'],
    ['plan', 'view=plan', 'Add to one section'],
    ['agent', 'view=agent', 'First prompt'],
    ['knowledge', 'view=knowledge', 'Show as text'],
    ['material', 'view=knowledge&tab=material', 'Your material'],
    ['files', 'view=files&root=repo:toolshed', 'loans.py'],
    ['new release', 'view=releases&release=%2B', 'Keep loans in a table'],
    ['settings', 'view=settings', 'Open in an editor'],
    ['workflow', 'view=settings&tab=workflow', 'Allowed moves'],
    ['task types', 'view=settings&tab=types', 'What kind of work a card is'],
    ['labels', 'view=settings&tab=labels', 'For finding cards again'],
    ['rules', 'view=settings&tab=rules', 'Rules of this project'],
  ]);
  await tour(board, 'empty', [
    ['filter', 'q=zebra', 'No card matches'],
    ['filter for a story', 'q=ts-18', 'Open TS-18'],
    ['story', 'card=TS-18', 'Nothing is planned yet.'],
    ['card', 'card=TS-99', 'There is no card TS-99'],
  ]);
  await goHome(board);
  await tour(board, 'filled', [['hubs', '', 'Your hubs']]);
});

journey(
  'the views of a new hub, on a machine without an agent',
  { example: false, agent: false },
  async (board) => {
    await tour(board, 'empty', [
      ['hubs', '', 'Welcome to Dovrask'],
      ['wizard', 'view=new', 'What kind of work is it?'],
    ]);
    const made = await fetch(new URL('/api/hubs', board.url), {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({
        base_dir: board.machine.path('home'),
        answers: { id: 'garden', name: 'Garden', pack: 'software' },
      }),
    });
    const { guid } = await made.json();
    await board.page.goto(new URL(`/hub/${guid}`, board.url).href);
    await tour(board, 'empty', [
      ['board', '', 'No cards yet'],
      ['hierarchy', 'view=hierarchy', 'Nothing is planned yet'],
      ['plan', 'view=plan', 'There are no sections yet.'],
      ['agent', 'view=agent', 'No agent was found on this machine.'],
      ['knowledge', 'view=knowledge', 'No pages yet'],
      ['material', 'view=knowledge&tab=material', 'No material yet.'],
      ['files', 'view=files', 'Nothing was uploaded yet.'],
      ['releases', 'view=releases', 'No releases yet'],
      ['new release', 'view=releases&release=%2B', 'No card was finished in this period.'],
      ['settings', 'view=settings', 'There are no sections yet.'],
      ['workflow', 'view=settings&tab=workflow', 'Allowed moves'],
      ['task types', 'view=settings&tab=types', 'What kind of work a card is'],
      ['labels', 'view=settings&tab=labels', 'There are no labels yet.'],
      ['rules', 'view=settings&tab=rules', 'Rules of this project'],
      ['chat', '', 'Ask anything about this project', 'Chat'],
    ]);
    await board.goTo('view=knowledge');
    await board.press('Build knowledge');
    await board.tryDialog('first knowledge');
    await board.press('New story');
    await board.tryDialog('first story', { Title: 'Water the beans' });
  },
);

journey('a view that cannot be read says why', {}, async (board, page) => {
  await board.sees('Waiting for you');
  const unreadable = (name, address, route) =>
    board.refusing('GET', route, () => tour(board, 'unreadable', [[name, address, REFUSAL]]));
  await unreadable('card', 'card=TS-5', '**/card/*');
  await tour(board, 'unreadable', [['page', 'view=knowledge&doc=gone.md', 'This cannot be shown.']]);
  await unreadable('agent', 'view=agent', '**/integration');
  await unreadable('material', 'view=knowledge&tab=material', '**/knowledge');
  await unreadable('files', 'view=files', '**/browse?*');
  await unreadable('releases', 'view=releases', '**/release/list');
  await unreadable('settings', 'view=settings&tab=workflow', '**/workflow');
  await tour(board, 'unreadable', [['release', 'view=releases&release=v9', /v9/]]);

  board.edit('tarnvel.yml', (text) => `${text}\n: [`);
  await page.reload();
  await tour(board, 'unreadable', [['hub', '', 'This hub cannot be opened']]);
  await goHome(board);
  await tour(board, 'refusing', [['hubs', '', 'tarnvel.yml']]);
  page.complaints = page.complaints.filter((text) => !/status of (404|500)/.test(text));
});

/** Name, address, the field, what is typed, the button, and the server's own refusal where there is one. */
const FORMS = [
  ['agent', 'view=agent', 'Request to the agent', 'Take the next card', 'Start'],
  ['plan', 'view=plan', 'What is to be done?', 'We repair tools ourselves.', 'Propose a plan'],
  ['new release', 'view=releases&release=%2B', 'Version', 'v 1/0', 'Write the release note', /tag/],
  ['settings', 'view=settings', 'Project code', '1 !', 'Save', /code/],
  ['workflow', 'view=settings&tab=workflow', 'Name of Done', 'To Do', 'Save the workflow', /duplicate/],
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
  await board.press('Chat');
  await refuse('chat', page.locator('.chat'), 'Message', 'What is late?', 'Send');
});
