// The agent asks, and the person answers when it suits her.
import assert from 'node:assert/strict';
import { journey } from './board.js';
import { until } from './support.js';

const QUESTION = {
  question: 'Who may book the workshop?',
  header: 'Booking',
  options: [
    { label: 'All members', description: 'Simple, and full on Saturdays' },
    { label: 'Only trained members', description: 'Needs a list of them' },
  ],
};

journey('a question arrives while she writes, and nothing moves', {}, async (board, page) => {
  board.plan(
    ...Array.from({ length: 12 }, (_, i) => ({
      say: `Remark ${i + 1}: I have read another file of the desk.`,
    })),
    { ask: [QUESTION] },
    { say: 'Done.' },
  );
  await board.goTo('card=TS-14');
  await board.press('Let the agent work on it');
  await board.dialog.getByLabel('Anything it should know?').fill('Ask me about the workshop');
  await board.confirm('Start');
  await until('the panel to take the keys, for the button is gone', () =>
    page.evaluate(() => document.activeElement.id === 'panel'),
  );
  await board.goTo('card=TS-9');
  await board.panel
    .getByRole('button', { name: /^Edit / })
    .first()
    .click();
  const editor = board.panel.locator('.editor textarea');
  await editor.fill('She is still writing this');

  const places = () =>
    page.evaluate(() =>
      ['.editor textarea', '.editor [type=submit]', '#panel', '.bar', 'main'].map((name) => {
        const { x, y, width, height } = document.querySelector(name).getBoundingClientRect();
        return [name, x, y, width, height];
      }),
    );
  const before = await places();
  const line = page.getByRole('banner').getByRole('button', { name: /The agent asks/ });
  await line.waitFor();
  assert.deepEqual(await places(), before);
  assert.ok(await editor.evaluate((area) => area === document.activeElement));
  await board.inspect('question waits');

  await line.click();
  const ask = page.getByRole('complementary', { name: 'Question of the agent' });
  const option = ask.getByLabel('Only trained members');
  await option.waitFor();
  const { y, height } = await option.boundingBox();
  assert.ok(y + height < page.viewportSize().height, 'the options are in sight below all that was said');
  const words = ask.getByRole('textbox');
  await words.fill('Whoever asks');
  await page.keyboard.press('Escape');
  await page.keyboard.press('Escape');
  await ask.waitFor({ state: 'detached' });
  await line.click();
  assert.equal(await words.inputValue(), 'Whoever asks');
  await words.fill('');
  await board.press('Answer', ask);
  await board.sees('Choose an answer, or write one.', ask);
  await option.check();
  await board.inspect('question');
  await board.refused('question', ask.getByRole('button', { name: 'Answer', exact: true }), ask);
  await board.press('Answer', ask);
  await ask.waitFor({ state: 'detached' });
  assert.equal(await editor.inputValue(), 'She is still writing this');
  await until('the answer', () =>
    /"Who may book the workshop\?": ?"Only trained members"/.test(board.agentLog()),
  );
  await board.panel.locator('.editor').getByRole('button', { name: 'Cancel' }).click();
});

const TELEPHONE = { viewport: { width: 390, height: 800 } };

journey(
  'on a telephone, what arrives covers neither a question nor a decision',
  TELEPHONE,
  async (board, page) => {
    board.plan({ ask: [QUESTION] });
    await board.goTo('card=TS-14');
    await board.press('Let the agent work on it');
    await board.confirm('Start');
    await page
      .getByRole('banner')
      .getByRole('button', { name: /The agent asks/ })
      .waitFor();
    await board.goTo('card=TS-5');
    await board.accept('TS-5');
    await board.sees('TS-5 is accepted');
    const covered = await page
      .locator('.bar button, .panel > header button, .decision button, .rail a')
      .evaluateAll((buttons) =>
        buttons
          .filter((button) => {
            const { x, y, width, height } = button.getBoundingClientRect();
            const top = document.elementFromPoint(x + width / 2, y + height / 2);
            return !button.contains(top);
          })
          .map((button) => button.textContent || button.title),
      );
    assert.deepEqual(covered, []);
  },
);

journey('a question of any shape can be answered, also late', {}, async (board, page) => {
  const job = {
    id: 'odd',
    table: 'agent',
    status: 'done',
    key: 'TS-8',
    words: '',
    name: '',
    asks: true,
    started: 1,
  };
  const question = {
    id: 'q1',
    expired: true,
    deadline: '2026-01-01T00:00:00+00:00',
    questions: [
      { question: 'Which tools?', options: ['Drill', null, 'Saw'], multiSelect: true },
      { header: 'Colour', options: null },
    ],
  };
  let answer = null;
  await page.route('**/jobs', (route) =>
    route.fulfill({ json: { ok: true, jobs: [{ ...job, ended: 2, asks: !answer }] } }),
  );
  await page.route('**/jobs/odd', (route) =>
    route.fulfill({ json: { ok: true, ...job, lines: [], question } }),
  );
  await page.route('**/jobs/odd/answer', (route) => {
    answer = route.request().postDataJSON();
    return route.fulfill({ json: { ok: true, job: 'next' } });
  });
  await board.sees('late answers count too');
  const row = page.locator('.waits', { hasText: 'Which tools?' });
  const ask = page.getByRole('complementary', { name: 'Question of the agent' });
  await row.click();
  await board.press('Leave it', ask);
  await row.waitFor({ state: 'detached' });
  await board.goTo('view=agent');
  await board.press('Answer late');
  for (const name of ['Drill', 'Saw']) await ask.getByLabel(name).check();
  await ask.getByLabel('Your own answer to: Colour').fill('Blue');
  await board.inspect('late question');
  await board.press('Answer', ask);
  await ask.waitFor({ state: 'detached' });
  assert.deepEqual(answer.answers, { 'Which tools?': ['Drill', 'Saw'], '': 'Blue' });
});
