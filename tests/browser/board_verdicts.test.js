// Decisions that begin elsewhere, and those of a team with a workflow of its own.
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { journey } from './board.js';
import { until } from './support.js';

journey('a link of the dashboards fills the decision in, and sends nothing', {}, async (board, page) => {
  const before = board.card('TS-5');
  const field = board.panel.getByLabel('Your words');
  await board.goTo('card=TS-5&do=revise&by=Olga&note=Too+slow');
  await field.waitFor();
  assert.equal(await field.inputValue(), 'Too slow');
  assert.equal(await board.panel.getByLabel('Your name').inputValue(), 'Olga');
  assert.equal(new URL(page.url()).hash, '#card=TS-5');
  assert.equal(board.card('TS-5'), before);
  await board.pressUntil('Control+Enter', 'the decision', () =>
    /by Olga.*: Too slow/.test(board.card('TS-5')),
  );
});

journey('a link in a card cannot decide about another one', {}, async (board, page) => {
  const before = board.card('TS-5');
  const decision = 'card=TS-5&do=accept&by=Olga&note=Fine';
  board.edit(board.cardFile('TS-14'), (text) =>
    text.replace(
      '## Progress log',
      `[the pictures](#${decision}) [the same](${page.url()}#${decision})\n\n## Progress log`,
    ),
  );
  await board.tile('TS-14').click();
  const links = board.panel.getByRole('link', { name: /^the (pictures|same)$/ });
  await links.first().waitFor();
  assert.deepEqual(await links.evaluateAll((all) => all.map((link) => link.hash)), [
    '#card=TS-5',
    '#card=TS-5',
  ]);

  // From elsewhere such a link may come; the next keys are words.
  await board.goTo(decision);
  const field = board.panel.getByLabel('Your words');
  await until('the focus', () => field.evaluate((element) => element === document.activeElement));
  await page.keyboard.press('Space');
  assert.equal(await field.inputValue(), 'Fine ');
  assert.equal(board.card('TS-5'), before);
});

journey('a decision that is on its way is not taken again', {}, async (board, page) => {
  const letGo = await board.holdBack('**/card/TS-5');
  await board.goTo('card=TS-5');
  await board.accept('TS-5');
  await board.goTo('card=TS-5');
  await board.panel.getByRole('button', { name: /^Accept/ }).waitFor();
  await until('the first look', () => page.evaluate('isSeen()'));
  await page.keyboard.press('a');
  letGo();
  await page.evaluate("inTurn('TS-5', () => {})");
  assert.equal(board.card('TS-5').match(/ACCEPTED/g).length, 1);
});

journey('a screenshot that is still on its way goes with the words', {}, async (board, page) => {
  const uploadVerdict = await board.holdBack('**/card/TS-5/files');
  await board.goTo('card=TS-5');
  const field = board.panel.getByLabel('Your words');
  await field.fill('Too small');
  await board.pasteImage(field);
  await until('the first look', () => page.evaluate('isSeen()'));
  await field.press('Control+Enter');
  await until('the next card', () => !page.url().includes('TS-5'));
  uploadVerdict();
  await until('the decision', () =>
    /→ \*\*Revise\*\* by ines.*Too small !\[pasted-.*\.png\]\(/.test(board.card('TS-5')),
  );

  const uploadSummary = await board.holdBack('**/card/TS-14/files');
  await board.goTo('card=TS-14');
  await board.press('Edit Summary');
  const editor = board.panel.locator('.editor textarea');
  await editor.fill('So: ');
  await board.pasteImage(editor);
  await editor.press('Control+Enter');
  uploadSummary();
  await editor.waitFor({ state: 'detached' });
  assert.match(board.card('TS-14'), /So: !\[pasted-.*\.png\]\(/);
});

const PACK = `
pack: 1
id: workshop
version: 1
domain: Making
task_type: Commission
name: Commission
description: Things that are made to order.
sections: []
scheduling: none
statuses:
  - { name: Ordered, stage: backlog, progress: 0, aliases: [To Do] }
  - { name: On the bench, stage: active, progress: 50, aliases: [In Progress] }
  - { name: Master looks, stage: review, progress: 80, aliases: [To Test] }
  - { name: Customer looks, stage: review, progress: 90 }
  - { name: Again, stage: rework, progress: 60, aliases: [Revise] }
  - { name: Handed out, stage: closed, progress: 100, aliases: [Done] }
transitions:
  Master looks: [Customer looks, Again]
  Customer looks: [Handed out, Again]
  Handed out: []
card_types:
  - { id: story, name: Piece }
  - { id: epic, name: Set }
`;

journey(
  'a hub without stories, and with two reviews, leads a card through both',
  {
    prepare(board) {
      const packs = board.machine.path('packs');
      fs.mkdirSync(path.join(packs, 'workshop/1'), { recursive: true });
      fs.writeFileSync(path.join(packs, 'workshop/1/pack.yml'), PACK);
      board.machine.env.TARNVEL_PACKS_DIR = packs;
      board.edit('tarnvel.yml', (text) => text.replace(/^pack: .*/m, 'pack: workshop@1'));
    },
  },
  async (board, page) => {
    await board.tile('TS-5').click();
    await board.panel.getByRole('button', { name: 'On to Customer looks' }).waitFor();
    await board.pressUntil('a', 'the second review', () =>
      /status: "?Customer looks/.test(board.card('TS-5')),
    );
    await board.goTo('layout=list&card=TS-5');
    await page.locator('.outline').getByRole('link', { name: 'Take a tool back at the desk' }).waitFor();
    assert.equal(await page.locator('.group-row [aria-haspopup]').count(), 0);
    // No way leads back from the last status, so it asks.
    await board.pressUntil('a', 'the question', () => board.dialog.count());
    await board.inspect('last decision');
    await board.confirm('Accept');
    await until('the end', () => /status: "?Handed out/.test(board.card('TS-5')));

    // A new card may be of any of the pack's types, and needs no story.
    await board.goTo('');
    await page.keyboard.press('c');
    await page.keyboard.type('Six chairs');
    await board.dialog.getByLabel('Kind').selectOption('Set');
    await board.confirm('Create card');
    await page.getByRole('complementary', { name: 'Card TS-20' }).waitFor();
    assert.match(board.card('TS-20'), /type: "?epic/i);
  },
);
