// The views beside the board, filled and unreadable: free of barriers, and no wider than a telephone.
import { REFUSAL, journey } from './board.js';

const goHome = (board) => board.page.goto(new URL('/', board.url).href);

journey('the views beside the board', {}, async (board) => {
  await board.tour('filled', [
    ['plan', 'view=plan', 'Add to one section'],
    ['agent', 'view=agent', 'First prompt'],
    ['knowledge', 'view=knowledge', 'Show as text'],
    ['material', 'view=knowledge&tab=material', 'Your material'],
    ['files', 'view=files&root=repo:toolshed', 'loans.py'],
    ['new release', 'view=releases&release=%2B', 'Keep loans in a table'],
    ['settings', 'view=settings', 'The large parts of the project.'],
    ['workflow', 'view=settings&tab=workflow', 'Allowed moves'],
    ['task types', 'view=settings&tab=types', 'What kind of work a card is'],
    ['labels', 'view=settings&tab=labels', 'For finding cards again'],
    ['rules', 'view=settings&tab=rules', 'Rules of this project'],
  ]);
  await goHome(board);
  await board.tour('filled', [['hubs', '', 'Your hubs']]);
});

journey('a view that cannot be read says why', {}, async (board, page) => {
  await board.sees('Waiting for you');
  const unreadable = (name, address, route) =>
    board.refusing('GET', route, () => board.tour('unreadable', [[name, address, REFUSAL]]));
  await unreadable('card', 'card=TS-5', '**/card/*/panel');
  await board.tour('unreadable', [['page', 'view=knowledge&doc=gone.md', 'This cannot be shown.']]);
  await unreadable('agent', 'view=agent', '**/integration');
  await unreadable('material', 'view=knowledge&tab=material', '**/knowledge');
  await unreadable('files', 'view=files', '**/browse?*');
  await unreadable('releases', 'view=releases', '**/release/list');
  await unreadable('settings', 'view=settings&tab=workflow', '**/workflow');
  await board.tour('unreadable', [['release', 'view=releases&release=v9', /v9/]]);

  board.edit('tarnvel.yml', (text) => `${text}\n: [`);
  await page.reload();
  await board.tour('unreadable', [['hub', '', 'This hub cannot be opened']]);
  await goHome(board);
  await board.tour('refusing', [['hubs', '', 'tarnvel.yml']]);
  page.complaints = page.complaints.filter((text) => !/status of (404|500)/.test(text));
});
