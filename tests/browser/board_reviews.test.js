// The manager decides about finished work.
import assert from 'node:assert/strict';
import { journey } from './board.js';
import { until } from './support.js';

const REVIEWED = ['TS-5', 'TS-8', 'TS-9', 'TS-14', 'TS-16'];

/** Puts the cards into review, the first of them handed over first. */
function handOver(board, keys) {
  keys.forEach((key, i) =>
    board.edit(board.cardFile(key), (text) => {
      const day = `2026-01-0${i + 1}`;
      return `${text.replace(/status: .*/, 'status: To Test').trimEnd()}\n- _${day} — → **To Test** by mira_\n`;
    }),
  );
}

journey(
  'five cards are reviewed one after the other by keyboard alone',
  { prepare: (board) => handOver(board, REVIEWED) },
  async (board, page) => {
    const openKey = async () => new URLSearchParams(new URL(page.url()).hash.slice(1)).get('card');
    await board.sees('Ready for review');
    await page.keyboard.press('w');
    const seen = [];
    for (let i = 0; i < REVIEWED.length; i++) {
      const key = await openKey();
      seen.push(key);
      await board.panel.locator('.verdict').waitFor();
      if (i === 2) {
        await page.keyboard.press('r');
        await page.keyboard.type('The button is too small for gloves, size=XL');
        await board.pressUntil('Control+Enter', 'the next card', async () => (await openKey()) !== key);
      } else {
        await board.pressUntil('a', 'the next card', async () => (await openKey()) !== key);
      }
    }
    assert.deepEqual(new Set(seen), new Set(REVIEWED));
    const [sentBack] = seen.splice(2, 1);
    await until('the files', () =>
      seen.every((key) => /ACCEPTED → \*\*Done\*\* by ines/.test(board.card(key))),
    );
    assert.match(board.card(sentBack), /→ \*\*Revise\*\* by ines .*too small for gloves, size=XL/);
  },
);

const FINISHED = '  finishedOn: 2026-01-02\n';
const dateByHand = (board) =>
  board.edit(board.cardFile('TS-5'), (text) => text.replace(/^  status:/m, `${FINISHED}$&`));

journey(
  'the review shows what was asked for, and a decision can be taken back',
  { prepare: dateByHand },
  async (board, page) => {
    await page.getByRole('button', { name: 'Review: Take a tool back at the desk' }).click();
    await board.sees('Give a tool, take a tool, done.', board.panel.locator('.request'));
    await board.inspect('review');
    const before = board.card('TS-5');

    const field = board.panel.getByLabel('Your words');
    await field.fill('Lovely');
    await board.pasteImage(field);
    await board.panel.locator('.verdict img').waitFor();
    await board.pressUntil('Tab', 'the button', () =>
      page.evaluate(() => document.activeElement.id === 'accept'),
    );
    // What she has hardly seen cannot be accepted.
    await until('the first look', () => page.evaluate('isSeen()'));
    await page.keyboard.press('Enter');
    await board.sees('TS-5 is accepted');
    assert.match(board.card('TS-5'), /ACCEPTED → \*\*Done\*\* by ines.*Lovely !\[pasted-.*\.png\]\(.*\)/);

    await board.press('Take back');
    await until('the old status', () => /status: "?To Test/.test(board.card('TS-5')));
    assert.ok(board.card('TS-5').includes(FINISHED), 'a person had set it');
    await page.getByRole('complementary', { name: 'Card TS-5' }).waitFor();
    assert.equal(await field.inputValue(), 'Lovely');
    await board.press('Leave this image out', board.panel);
    await board.panel.locator('.verdict img').waitFor({ state: 'detached' });
    assert.notEqual(board.card('TS-5'), before);
  },
);
