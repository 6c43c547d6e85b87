// A whole day at the board: what she does stays done, while others go on working.
import { spawnSync } from 'node:child_process';
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { journey } from './board.js';
import { until } from './support.js';

const focusedId = (page) => page.evaluate(() => document.activeElement.id);

journey(
  'words of the dashboards about a card that has left review can still be copied',
  {},
  async (board, page) => {
    const before = board.card('TS-7');
    await board.goTo('card=TS-7&do=revise&by=Olga&note=The+photo+is+upside+down');
    await board.sees(/^TS-7 is not in review any more/, board.dialog);
    await board.sees('The photo is upside down', board.dialog);
    await board.inspect('words that came too late');
    await board.press('Close');
    await board.goTo('card=TS-99&do=accept&by=Olga&note=Lovely');
    await board.sees('There is no card TS-99', board.dialog);
    await board.sees('Lovely', board.dialog);
    assert.equal(board.card('TS-7'), before);

    // What she has begun herself stays beside them.
    await page.keyboard.press('Escape');
    await board.goTo('card=TS-5');
    const field = board.panel.getByLabel('Your words');
    await field.fill('Mine');
    await board.goTo('card=TS-5&do=revise&by=Olga&note=Hers');
    await until('both', async () => (await field.inputValue()) === 'Mine\n\nHers');
  },
);

journey('an answer that comes late leads nobody away', {}, async (board, page) => {
  const letGo = await board.holdBack('**/jobs');
  await board.goTo('view=agent');
  await page.getByLabel('Request to the agent').fill('Count the tools');
  await board.press('Start');
  await board.goTo('view=settings');
  await page.getByLabel('Project code').waitFor();
  letGo();
  await until('the answer', () => page.evaluate("!keptForm('agent').busy"));
  assert.equal(new URL(page.url()).hash, '#view=settings');

  // The browser is there at once, and tells the page a moment later.
  await page.evaluate("location.hash = 'card=TS-5'; go({ layout: 'list' }, { replace: true })");
  await board.panel.getByRole('button', { name: /^Accept/ }).waitFor();
});

journey('a job that ends does not take the way back from her', {}, async (board, page) => {
  // From the first moment: later, it would set the page's clock back.
  await page.clock.install();
  await page.reload();
  const release = board.machine.path('release');
  board.plan({ run: `until [ -e '${release}' ]; do sleep 0.1; done` });
  await board.goTo('view=agent');
  await page.getByLabel('Request to the agent').fill('Count the tools');
  await board.press('Start');
  await page.locator('.running').waitFor();
  await board.goTo('card=TS-5');
  await board.panel.getByRole('button', { name: /^Accept/ }).waitFor();
  // From now on the time stands still, so that the offer stays however long the rest takes.
  await page.clock.pauseAt(Date.now() + 1000);
  await board.accept('TS-5');
  await board.sees('TS-5 is accepted');
  fs.writeFileSync(release, '');
  await until('the end of the job', async () => {
    await page.evaluate('refresh()');
    return !(await page.locator('.running').count());
  });
  await board.sees('TS-5 is accepted');
  await page.keyboard.press('z');
  await until('the old status', () => /status: "?To Test/.test(board.card('TS-5')));
  await board.sees('“Count the tools”: done');
});

journey('statuses change their names, and every card stays where it was', {}, async (board, page) => {
  const ids = (lane) => board.lane(lane).locator('.tile .key').allTextContents();
  await board.tile('TS-5').waitFor();
  const inReview = await ids('To Test');
  assert.ok(inReview.length);
  await board.goTo('view=settings&tab=workflow');
  await page.getByLabel('Name of Done').fill('Accepted');
  await page.getByLabel('Name of To Test').fill('Done');
  await board.press('Save the workflow');
  await board.sees('The workflow is saved');
  for (const key of ['TS-3', 'TS-4', 'TS-12']) assert.match(board.card(key), /status: "?Accepted/);
  await board.goTo('');
  await board.lane('Accepted').waitFor();
  assert.deepEqual(await ids('Done'), inReview);

  await board.goTo('view=settings&tab=workflow');
  await page.getByLabel('Meaning of Revise').selectOption('Under way');
  await board.press('Check');
  await board.sees('One status has to mean “Sent back”.');
});

journey(
  'a project whose name has no Latin letters gets the short name that she types',
  { example: false },
  async (board, page) => {
    await board.press('New hub');
    await until('the focus', async () => (await focusedId(page)) === 'wizard-title');
    await board.press('Continue');
    await page.getByLabel('Name of the project').fill('図書館');
    await page.getByLabel('Short name').pressSequentially('library');
    assert.equal(await page.getByLabel('Short name').inputValue(), 'library');
    await page.getByLabel('Project code').fill('図書');
    await page.getByLabel('Folder').fill(board.machine.path('home'));
    await board.press('Continue');
    await board.sees('A project code has letters from A to Z, digits and hyphens, a letter first.');
    await page.getByLabel('Project code').fill('lib');
    for (const name of ['Continue', 'Continue', 'Create the hub']) await board.press(name);
    await board.sees('図書館 is ready');
    await board.sees(/^It lies in .*LIBRARYProject/);
  },
);

journey('a rule that a colleague has changed is shown before hers replaces it', {}, async (board, page) => {
  const [origin, guid] = board.url.split('/hub/');
  const stored = async (body) => {
    const reply = await fetch(`${origin}/api/hub/${guid}/rules`, {
      ...(body && {
        method: 'POST',
        headers: { 'Content-Type': 'application/json' },
        body: JSON.stringify(body),
      }),
    });
    return reply.text();
  };
  await board.goTo('view=settings&tab=rules');
  const rule = page.getByLabel('How agents work here');
  await rule.fill('Ask first.');
  await page.keyboard.press('Control+Enter');
  await page.keyboard.type(' Always.');
  await until('the first save', async () => (await stored()).includes('Ask first.'));
  await until('its end', async () => !(await page.locator('[aria-disabled=true]').count()));
  await page.evaluate('refresh()');
  const told = page.getByText('Somebody has changed this meanwhile');
  assert.equal(await told.count(), 0, 'it was herself');

  await stored({ level: 'project', block: 'general', text: 'Never ask on Sundays.' });
  await told.waitFor();
  await board.sees('Never ask on Sundays.');
  await board.inspect('rule of a colleague');
  await rule.press('Control+Enter');
  await until('her rule', async () => (await stored()).includes('Ask first. Always.'));
  await told.waitFor({ state: 'detached' });
  await page.keyboard.type(' Even me.');
  assert.equal(await rule.inputValue(), 'Ask first. Always. Even me.');
});

journey(
  'the period of a new release ends today, though the page is open since last week',
  {},
  async (board, page) => {
    const index = /\/release$/;
    await page.route(index, async (route) => {
      const reply = await route.fetch();
      const release = await reply.json();
      await route.fulfill({ json: { ...release, period: { ...release.period, until: '2026-01-02' } } });
    });
    await board.goTo('view=releases&release=%2B');
    const end = page.getByLabel('Until');
    await until('last week', async () => (await end.inputValue()) === '2026-01-02');
    await page.unroute(index);
    const today = await page.evaluate('hub.today');
    await until('today', async () => (await end.inputValue()) === today);
  },
);

journey('a merge that nobody has finished is said at the top of the card', {}, async (board) => {
  const git = (...words) =>
    spawnSync('git', ['-c', 'user.name=ines', '-c', 'user.email=ines@toolshed.example', ...words], {
      cwd: board.hub,
      env: board.machine.env,
    });
  const write = (line) => {
    board.edit(board.cardFile('TS-13'), (text) => `${text.trimEnd()}\n${line}\n`);
    git('commit', '-qam', line);
  };
  git('init', '-q');
  git('add', '-A');
  git('commit', '-qm', 'The hub');
  git('branch', 'theirs');
  write('- _2026-01-03 — → **Revise** by ines: no_');
  git('switch', '-q', 'theirs');
  write('- _2026-01-03 — → **Revise** by mira: not yet_');
  assert.notEqual(git('merge', '-q', '-').status, 0);
  await board.goTo('card=TS-13');
  await board.sees(/^Two versions of this file were merged/, board.panel);
  assert.equal(await board.panel.getByText('Sent back by').count(), 0);
  await board.inspect('card in two versions');
});

journey('pasted images, lanes and the keyboard are as she left them', {}, async (board, page) => {
  const files = () => {
    const folder = path.join(board.hub, 'cards/_files/ts-5');
    return fs.existsSync(folder) ? fs.readdirSync(folder).filter((name) => name.startsWith('pasted')) : [];
  };
  await board.tile('TS-5').click();
  await board.pasteImage(board.panel.getByLabel('Your words'));
  await board.panel.locator('.verdict img').waitFor();
  assert.equal(files().length, 1);
  await board.press('Leave this image out', board.panel);
  await until('the file to go', () => !files().length);

  await page.goBack();
  await until('the focus', async () => (await focusedId(page)) === 'card-TS-5');

  await page.setViewportSize({ width: 1360, height: 420 });
  const lane = board.lane('To Do').locator('.cards');
  // The page hears of the new place in this event, which comes with the next frame.
  await lane.evaluate(
    (element) =>
      new Promise((done) => {
        element.addEventListener('scroll', () => done(), { once: true });
        element.scrollTo(0, 60);
      }),
  );
  const place = () => lane.evaluate((element) => element.scrollTop);
  const before = await place();
  assert.ok(before > 0);
  await board.goTo('view=settings');
  await board.goTo('');
  await lane.waitFor();
  assert.equal(await place(), before);
});
