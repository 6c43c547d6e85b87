// Editing cards while others do.
import assert from 'node:assert/strict';
import { journey } from './board.js';
import { until } from './support.js';

const isFocused = (locator) => locator.evaluate((element) => element === document.activeElement);

journey(
  'a section that changed meanwhile costs nobody their words',
  { viewport: { width: 1360, height: 560 } },
  async (board, page) => {
    await board.goTo('card=TS-7');
    await board.press(/Technical details/);
    await board.press('Edit Technical steps');
    const editor = board.panel.getByLabel('Technical steps', { exact: true });
    await editor.fill('My own steps');
    const scrolled = () => page.locator('.content').evaluate((content) => content.scrollTop);
    const position = await scrolled();
    assert.ok(position > 0);

    board.edit(board.cardFile('TS-7'), (text) =>
      text.replace('one transaction', 'ONE transaction').replace('assignee: "ines"', 'assignee: olga'),
    );
    await board.tile('TS-7').getByRole('img', { name: 'olga' }).waitFor();
    await board.panel.getByRole('button', { name: 'Assignee: olga' }).waitFor();
    assert.ok(await isFocused(editor));
    assert.equal(await scrolled(), position);

    await page.keyboard.press('Control+Enter');
    await board.sees('ONE', page.locator('.theirs mark'));
    await board.inspect('stale section');
    assert.equal(await editor.inputValue(), 'My own steps');
    assert.match(board.card('TS-7'), /ONE transaction/);

    await board.press('Save my text');
    await editor.waitFor({ state: 'detached' });
    assert.match(board.card('TS-7'), /Technical steps\n\nMy own steps\n\n## /);
  },
);

journey('headings that differ at their end only can be told apart', {}, async (board) => {
  board.edit(board.cardFile('TS-14'), (text) =>
    text.replace('## Progress log', '## Export (PDF)\n\nOne.\n\n## Export (CSV)\n\nTwo.\n\n## Progress log'),
  );
  await board.goTo('card=TS-14');
  for (const name of ['Export (PDF)', 'Export (CSV)'])
    await board.panel.getByRole('heading', { name, exact: true }).waitFor();
});

journey('a pasted image stays with its card when that moves to another depth', {}, async (board) => {
  await board.goTo('card=TS-14');
  await board.press('Edit Summary');
  const editor = board.panel.locator('.editor textarea');
  await board.pasteImage(editor);
  await until('the link', async () => /!\[pasted/.test(await editor.inputValue()));
  await board.press('Save');
  await editor.waitFor({ state: 'detached' });
  await board.press('More actions');
  await board.choose('Put under…');
  await board.dialog.getByLabel('Belongs to').selectOption('');
  await board.confirm('Move');
  assert.equal(board.cardFile('TS-14'), 'cards/members/ts-14.md');
  await until('the image', () => board.panel.locator('.prose img').evaluate((image) => image.naturalWidth));
  await board.inspect('card with an image');
});

/** Chooses a person who has no card yet. */
async function assign(board, name) {
  await board.panel.locator('#set-assignee').click();
  await board.choose('Somebody else…');
  await board.dialog.getByLabel('Name').fill(name);
  await board.confirm('Choose');
}

/** Holds the page's changes back, as a slow server would, until the returned function is called. */
async function slowServer(page) {
  let release;
  const released = new Promise((resolve) => (release = resolve));
  await page.route('**/card/**', async (route) => {
    if (route.request().method() === 'POST') await released;
    await route.continue();
  });
  return release;
}

journey('changes made faster than the server answers all arrive', {}, async (board, page) => {
  board.edit(board.cardFile('TS-14'), (text) =>
    text.replace('## Progress log', '## Steps\n\n- [ ] one\n- [ ] two\n\n## Progress log'),
  );
  await board.goTo('card=TS-14');
  await board.press(/more fields/);
  const release = await slowServer(page);
  await board.press('Edit Summary');
  const editor = board.panel.locator('.editor textarea');
  await editor.fill('First thought');
  await page.keyboard.press('Control+Enter');
  await page.keyboard.type(', and a second');
  for (const name of ['olga', 'tomas (the tall one)']) await assign(board, name);
  for (const step of ['one', 'two'])
    await board.panel
      .locator('li.task', { hasText: new RegExp(`^${step}$`) })
      .locator('.box')
      .click();
  await page.locator('#set-labels').click();
  for (const label of ['mail', 'tablet']) await board.choose(label);
  await page.keyboard.press('Escape');
  release();

  for (const line of [
    /assignee: "?tomas \(the tall one/,
    /- \[x\] one\n- \[x\] two/,
    /labels: \["?mail"?, "?tablet"?\]/,
  ]) {
    await until(line, () => line.test(board.card('TS-14')));
  }
  assert.equal(await editor.inputValue(), 'First thought, and a second');
  await board.press('Save');
  await editor.waitFor({ state: 'detached' });
  assert.match(board.card('TS-14'), /First thought, and a second/);
});
