// The fields of a card are saved when they are left.
import assert from 'node:assert/strict';
import { journey } from './board.js';
import { until } from './support.js';

/** Chooses a person who has no card yet. */
async function assign(board, name) {
  await board.panel.locator('#set-assignee').click();
  await board.choose('Somebody else…');
  await board.dialog.getByLabel('Name').fill(name);
  await board.confirm('Choose');
}

journey(
  'fields are saved when they are left, and a refused one keeps what was typed',
  {
    prepare: (board) =>
      board.edit('tarnvel.yml', (text) => text.replace('[mail, tablet]', '[mail, Enterprise]')),
  },
  async (board, page) => {
    await board.goTo('card=TS-14');
    await board.press(/more fields/);
    await assign(board, 'olga');
    await page.locator('#set-estimateHours').fill('2.5');
    await page.locator('#set-priority').click();
    await board.choose('Urgent');
    // In a select this letter would choose again.
    await page.keyboard.press('l');
    await page.locator('#set-estimateHours').blur();
    await page.locator('#set-labels').click();
    // Enter takes the first label, and does not look for one that begins with "Enter".
    await page.getByRole('menuitemcheckbox', { name: 'mail' }).waitFor();
    await page.keyboard.press('Enter');
    await page.keyboard.press('Escape');
    for (const line of [
      /assignee: "?olga/,
      /estimateHours: 2.5/,
      /priority: "?Urgent/,
      /labels: \["?mail"?\]/,
    ]) {
      await until(line, () => line.test(board.card('TS-14')));
    }
    await board.press(/^History/);
    await board.sees('Assignee: olga', board.panel.locator('.log'));

    await page.locator('#set-progress').fill('');
    await page.keyboard.press('Enter');
    await board.sees('This value cannot be stored here.', board.panel);
    assert.equal(await page.locator('#set-progress').inputValue(), '');

    await board.goTo('card=TS-19');
    await board.press('Confirm', board.panel);
    await board.dialog.getByLabel('Estimate in hours').fill('2');
    await board.confirm('Confirm');
    assert.match(board.card('TS-19'), /confirmed → active \(To Do\) by ines \(live board\), est 2h/);
  },
);

journey('a title that was emptied by a slip comes back', {}, async (board, page) => {
  await board.goTo('card=TS-14');
  const title = page.locator('#set-task');
  const before = await title.inputValue();
  await title.fill(' ');
  await page.keyboard.press('Tab');
  await board.sees('It cannot be empty', board.panel);
  assert.equal(await title.inputValue(), before);
  await title.fill('Another one');
  await page.keyboard.press('Enter');
  await until('the title', () => /task: "?Another one/.test(board.card('TS-14')));
});

journey(
  'what is no date and no amount changes nothing, and Back saves the field that is left',
  {},
  async (board, page) => {
    await board.tile('TS-14').click();
    await board.press(/more fields/);
    await page.locator('#set-deadline').fill('2031-05-06');
    await page.keyboard.press('Enter');
    await until('the deadline', () => /deadline: "?2031-05-06/.test(board.card('TS-14')));
    await page.keyboard.press('Backspace');
    await page.locator('#set-spentHours').fill('2.5');
    await board.sees('This is not a whole date.', board.panel);
    await page.locator('#set-estimateHours').fill('-4');
    await page.locator('#set-spentHours').fill('3.5');
    await board.sees('At least 0.', board.panel);
    await page.goBack();
    await until('the hours', () => /spentHours: 3.5/.test(board.card('TS-14')));
    assert.match(board.card('TS-14'), /deadline: "?2031-05-06/);
    assert.match(board.card('TS-14'), /estimateHours: 3/);
  },
);
