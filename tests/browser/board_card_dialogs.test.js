// Every dialog of cards and stories as it opens, and then filled in and refused.
import fs from 'node:fs';
import path from 'node:path';
import { journey, tryDialogs } from './board.js';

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
    ['confirm', 'card=TS-19', ['Confirm'], { Estimate: '2' }],
    ['hand over', 'card=TS-14', ['Let the agent work on it'], { 'Anything it should know?': WORDS }],
    ['whole text', 'card=TS-14', ['More actions', 'Edit the whole text…'], { 'Text of the card': WORDS }],
    ['put under', 'card=TS-14', ['More actions', 'Put under…']],
    ['new story', '', ['New story'], { Title: 'Book the workshop', Request: WORDS, Key: 'TS-5' }, /TS-5/],
    [
      'new epic',
      'layout=list',
      ['Actions for Lending desk', 'New epic…'],
      { Title: 'The workshop', Request: WORDS },
    ],
    [
      'promote',
      'layout=list&q=letter',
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
    ['read back', 'card=TS-18', ['More actions', 'Read the request back…']],
    ['propose', 'card=TS-18', ['More actions', 'Propose cards…'], { 'Anything it should know?': WORDS }],
    ['plan a story', 'card=TS-18', ['More actions', 'Plan and create cards…']],
    ['check the plan', 'card=TS-15', ['Let the agent check them']],
    ['plan anew', 'card=TS-15', ['Plan anew']],
  ]),
);
