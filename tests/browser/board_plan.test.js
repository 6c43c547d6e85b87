// Requests become cards, with the agent.
import assert from 'node:assert/strict';
import { journey } from './board.js';

const answerInJson = (answer) => ({ say: `\`\`\`json\n${JSON.stringify(answer)}\n\`\`\`` });

journey('a story without cards is planned with two presses', {}, async (board, page) => {
  board.plan(answerInJson({ cards: [{ title: 'Take card payments' }] }));
  await board.goTo('card=TS-18');
  await board.press('Let the agent propose them', board.panel);
  await board.confirm('Start');
  await page.getByLabel('Create “Take card payments”').waitFor();
  assert.equal(await page.locator('.waits', { hasText: 'Pay the yearly fee' }).count(), 1);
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
  await board.confirm(/^Use/);
  await board.press('Propose a plan');
  await page.getByLabel('Title', { exact: true }).first().fill('Show broken tools');
  await board.inspect('proposed plan');
  await board.press('Leave out Shop');
  await board.refused('proposed plan', page.getByRole('button', { name: 'Create 2 cards' }), page);
  await board.press('Create 2 cards');
  await board.tile('TS-21').getByText('Needs TS-20').waitFor();
  assert.match(board.card('TS-20'), /Show broken tools/);
  assert.match(board.agentLog(), /loans\.py/);
  assert.doesNotMatch(board.read('tarnvel.yml'), /Shop/);
});
