// The board filled and empty: free of barriers in light and dark, and no wider than a telephone.
import { journey } from './board.js';

journey('the board and its cards', {}, async (board) => {
  await board.tour('filled', [
    ['board', '', 'Waiting for you'],
    ['filter menu', 'assignee=mira', 'Any', 'Assignee: mira'],
    ['tile menu', '', 'Move to', 'Actions for TS-8'],
    ['hub menu', '', 'All hubs', 'Hub: Toolshed'],
    ['list', 'layout=list', 'Lend without the paper book'],
    ['card in review', 'card=TS-5', 'Is this what you asked for?'],
    ['card sent back', 'card=TS-13', 'Sent back by'],
    ['card menu', 'card=TS-7', 'Edit the whole text…', 'More actions'],
    ['label menu', 'card=TS-9', 'Manage labels…', 'Labels: tablet'],
    ['changed story', 'card=TS-15', 'Nobody has checked them yet'],
    ['epic', 'card=TS-1', 'Ask the agent'],
    ['draft', 'card=TS-19', 'Nobody works on a draft.'],
  ]);
  await board.tour('empty', [
    ['filter', 'q=zebra', 'No card matches'],
    ['story', 'card=TS-18', 'Nothing is planned yet.'],
    ['card', 'card=TS-99', 'There is no card TS-99'],
  ]);
});
