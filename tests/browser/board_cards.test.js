// Deciding about cards, and editing them while others do.
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { journey } from './board.js';
import { until } from './support.js';

const isFocused = (locator) => locator.evaluate((element) => element === document.activeElement);

journey(
  'a dragged card moves, and a forbidden move is taken back with its reason',
  {},
  async (board, page) => {
    await board.goTo('view=settings&tab=workflow');
    await page.getByLabel('From To Do to Done').uncheck();
    await board.press('Save the workflow');
    await board.sees('The workflow is saved');
    await board.goTo('');

    const before = board.card('TS-14');
    await board.tile('TS-14').dragTo(board.lane('Done'));
    await board.sees(/TS-14 stays where it was: transition not allowed: To Do → Done/);
    await board.lane('To Do').getByText('Extend a loan').waitFor();
    assert.equal(board.card('TS-14'), before);

    await board.tile('TS-14').dragTo(board.lane('In Progress'));
    await board.lane('In Progress').getByText('Extend a loan').waitFor();
    await until('the move in the file', () => /status: "?In Progress/.test(board.card('TS-14')));

    await board.tile('TS-5').dragTo(board.lane('Done'));
    await board.sees('Accept TS-5?', board.dialog);
    await board.press('Cancel');
    await board.lane('To Test').getByText('Take a tool back at the desk').waitFor();
  },
);

journey('work is sent back and accepted by keyboard alone', {}, async (board, page) => {
  const tabTo = async (locator, key = 'Tab') => {
    await locator.waitFor();
    for (let presses = 0; !(await isFocused(locator)); presses++) {
      assert.ok(presses < 200, 'the keyboard does not get there');
      await page.keyboard.press(key);
    }
  };
  const button = (name) => board.panel.getByRole('button', { name, exact: true });
  await board.tile('TS-5').waitFor();
  await page.keyboard.press('/');
  await page.keyboard.type('tool back');
  await board.tile('TS-14').waitFor({ state: 'detached' });
  await tabTo(page.locator('#card-TS-5'));
  await page.keyboard.press('Enter');
  await board.sees('please try it on a Friday', board.panel);

  await tabTo(button('Send back'));
  await page.keyboard.press('Enter');
  await page.keyboard.type('The button is too small for gloves, size=XL');
  await page.keyboard.press('Control+Enter');
  await board.sees(/Sent back by ines.*gloves, size=XL/, board.panel);
  assert.match(
    board.card('TS-5'),
    /→ \*\*Revise\*\* by ines \(live board\): The button is too small for gloves/,
  );

  await board.dialog.waitFor({ state: 'detached' });
  await tabTo(page.locator('#set-status'));
  await page.keyboard.press('Enter');
  await tabTo(page.getByRole('menuitem', { name: 'To Test' }), 'ArrowDown');
  await page.keyboard.press('Enter');
  await tabTo(button('Accept'));
  assert.equal(await board.panel.getByText('Handed over by').count(), 0);
  await page.keyboard.press('Enter');
  await page.keyboard.press('Enter');
  await board.sees('TS-5 is accepted');
  assert.match(board.card('TS-5'), /ACCEPTED → \*\*Done\*\* by ines/);

  await page.keyboard.press('Escape');
  await board.panel.waitFor({ state: 'detached' });
  assert.ok(await isFocused(board.lane('Done').locator('#card-TS-5')));
});

journey('a link of the dashboards fills the decision in, and sends nothing', {}, async (board, page) => {
  const before = board.card('TS-5');
  await board.goTo('card=TS-5&do=revise&by=Olga&note=Too+slow');
  assert.equal(await board.dialog.getByLabel('What has to change?').inputValue(), 'Too slow');
  assert.equal(board.card('TS-5'), before);
  await board.confirm('Send back');
  assert.match(board.card('TS-5'), /by Olga \(live board\): Too slow/);
  assert.equal(new URL(page.url()).hash, '#card=TS-5');

  board.edit(board.cardFile('TS-5'), () => before);
  await board.lane('To Test').locator('#card-TS-5').waitFor();
  await board.goTo('card=TS-5&do=accept&by=Olga&note=Fine+now');
  await board.confirm('Accept');
  assert.match(board.card('TS-5'), /by Olga \(live board\) — Fine now_?\n.*ACCEPTED/);
});

journey(
  'a section that changed meanwhile costs nobody their words',
  { viewport: { width: 1360, height: 560 } },
  async (board, page) => {
    await board.goTo('card=TS-7');
    await board.press('Edit Technical steps');
    const editor = board.panel.getByLabel('Technical steps', { exact: true });
    await editor.fill('My own steps');
    const scrolled = () => page.locator('.content').evaluate((content) => content.scrollTop);
    const position = await scrolled();
    assert.ok(position > 0);

    board.edit(board.cardFile('TS-7'), (text) =>
      text.replace('one transaction', 'ONE transaction').replace('assignee: "ines"', 'assignee: olga'),
    );
    await board.tile('TS-7').getByText('olga').waitFor();
    await until(
      'the new assignee',
      async () => (await page.locator('#set-assignee').inputValue()) === 'olga',
    );
    assert.ok(await isFocused(editor));
    assert.equal(await scrolled(), position);

    await page.keyboard.press('Control+Enter');
    await board.sees('ONE transaction', page.locator('.theirs'));
    await board.inspect('stale section');
    assert.equal(await editor.inputValue(), 'My own steps');
    assert.match(board.card('TS-7'), /ONE transaction/);

    await board.press('Save my text');
    await editor.waitFor({ state: 'detached' });
    assert.match(board.card('TS-7'), /Technical steps\n\nMy own steps\n\n## /);
  },
);

journey(
  'fields are saved when they are left, and a refused one keeps what was typed',
  {},
  async (board, page) => {
    await board.goTo('card=TS-14');
    await page.locator('#set-assignee').fill('olga');
    await page.locator('#set-estimateHours').fill('2.5');
    await page.locator('#set-priority').selectOption('Urgent');
    await page.locator('#set-estimateHours').blur();
    await page.locator('#set-labels').click();
    await board.choose('mail');
    await page.keyboard.press('Escape');
    for (const line of [
      /assignee: "?olga/,
      /estimateHours: 2.5/,
      /priority: "?Urgent/,
      /labels: \["?mail"?\]/,
    ]) {
      await until(line, () => line.test(board.card('TS-14')));
    }
    await board.sees('Assignee: olga by ines', board.panel);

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

journey('the page goes on by itself after a restart of the server', {}, async (board, page) => {
  await board.goTo('card=TS-14');
  await board.press('Edit Summary');
  await board.panel.locator('.editor textarea').fill('Typed while the server was away');
  await board.server.stop();
  await page.locator('.lost').waitFor();
  await board.press('Save');
  await board.sees('does not answer', board.panel);
  await board.inspect('server lost');

  await board.serve(new URL(board.url).port);
  await page.locator('.lost').waitFor({ state: 'detached' });
  await board.press('Save');
  await until('the text in the file', () => board.card('TS-14').includes('Typed while the server was away'));
});

const HOSTILE = `## Hostile <img src=x onerror="window.hacked=1">

A List<string> and a \`Map<K, V>\` &amp; "quotes". <script>window.hacked = 2</script> <!-- unseen -->

<iframe src="http://tracker.example/frame"></iframe>

<style>body { display: none }</style>

[run](javascript:window.hacked=3) [coded](&#106;avascript:window.hacked=4) [data](data:text/html,x) <javascript:window.hacked=5>
![far](http://tracker.example/pixel.png) ![near](//tracker.example/pixel.png) ![route](/api/ping?x.png) ![up](../../../../tarnvel.yml)
[fine](https://example.org/page) [anchor](#deep)

| a | <b onmouseover="window.hacked=6">b</b> |
|---|---|
| - [x] | ${'>'.repeat(20)} |

- [x] ticked

## Deep

${'>'.repeat(20_000)} at the bottom

`;

journey('a hostile card runs nothing and loads nothing', {}, async (board, page) => {
  board.edit(board.cardFile('TS-14'), (text) =>
    text
      .replace('## Progress log', `${HOSTILE}## Progress log`)
      .replace(/task: .*/, 'task: "<img src=x onerror=window.hacked=7>"'),
  );
  const requested = [];
  page.on('request', (request) => request.resourceType() !== 'fetch' && requested.push(request.url()));
  await board.tile('TS-14').getByText('<img src=x').click();
  await board.sees('A List<string> and a Map<K, V> & "quotes".', board.panel);
  await board.sees('at the bottom', board.panel);
  await board.inspect('hostile card');

  assert.equal(await board.panel.locator('script, iframe, style, img, b').count(), 0);
  const links = await board.panel.locator('.prose a').evaluateAll((all) => all.map((link) => link.href));
  assert.deepEqual(links, ['http://tracker.example/pixel.png', 'https://example.org/page']);
  assert.doesNotMatch(await board.panel.innerText(), /unseen/);
  assert.equal(await page.evaluate(() => window.hacked), undefined);
  assert.deepEqual(
    requested.filter(
      (url) => !url.startsWith('data:') && !url.includes('/assets/') && !url.includes('/hub/'),
    ),
    [],
  );
});

/** From TS-100 on. */
function addChores(board, count) {
  for (let number = 100; number < 100 + count; number++) {
    fs.writeFileSync(
      path.join(board.hub, `cards/members/ts-${number}.md`),
      `---\ncard:\n  key: TS-${number}\n  task: Chore ${number}\n  assignee: mira\n  labels: [mail]\n  status: To Do\n---\n`,
    );
  }
}

journey(
  'a long lane draws what is in sight, and all of it can be reached',
  { prepare: (board) => addChores(board, 400) },
  async (board, page) => {
    await board.tile('TS-8').waitFor();
    assert.ok((await page.locator('.tile').count()) < 100);

    // The Tab key passes every card, wherever the window's edge cuts the last one in sight.
    const lane = board.lane('To Do');
    for (const height of [700, 740, 780]) {
      await page.setViewportSize({ width: 1360, height });
      await page.reload();
      await lane.locator('a.title').first().focus();
      const focused = lane.locator('.tile:focus-within');
      while ((await focused.locator('.key').innerText()) !== 'TS-115') {
        await lane.locator('.tile:focus-within + .tile').waitFor();
        for (const _ of ['its menu', 'the next card']) await page.keyboard.press('Tab');
      }
    }

    // A card that leaves further up takes neither the place nor the focus away.
    const focused = page.locator('#card-TS-115');
    const { y } = await focused.boundingBox();
    board.edit(board.cardFile('TS-8'), (text) => text.replace(/status: .*/, 'status: In Progress'));
    await board.lane('In Progress').locator('#card-TS-8').waitFor();
    await until('the old place', async () => Math.abs((await focused.boundingBox()).y - y) < 2);
    assert.ok(await isFocused(focused));

    await until('the last card', async () => {
      await board
        .lane('To Do')
        .locator('.cards')
        .evaluate((list) => (list.scrollTop = list.scrollHeight));
      return board.tile('TS-499').isVisible();
    });
    await until('few cards', async () => (await page.locator('.tile').count()) < 100);
    await page.locator('#search').fill('chore 10');
    await until('the matches', () =>
      board.tile('TS-109').evaluate((tile) => tile.getBoundingClientRect().top > 0),
    );
  },
);

journey(
  'on a large hub a saved change shows while one types on',
  { prepare: (board) => addChores(board, 2000) },
  async (board, page) => {
    await board.goTo('card=TS-8');
    await page.locator('#set-assignee').fill('olga');
    await page.getByLabel('Summary', { exact: true }).focus();
    await until('the new assignee', async () => {
      await page.keyboard.type('.');
      return board.tile('TS-8').getByText('olga').isVisible();
    });
  },
);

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
  const release = await slowServer(page);
  await board.press('Edit Summary');
  const editor = board.panel.locator('.editor textarea');
  await editor.fill('First thought');
  await page.keyboard.press('Control+Enter');
  await page.keyboard.type(', and a second');
  for (const name of ['olga', 'tomas']) {
    await page.locator('#set-assignee').fill(name);
    await page.keyboard.press('Enter');
  }
  for (const step of ['one', 'two'])
    await board.panel
      .locator('li.task', { hasText: new RegExp(`^${step}$`) })
      .locator('.box')
      .click();
  await page.locator('#set-labels').click();
  for (const label of ['mail', 'tablet']) await board.choose(label);
  await page.keyboard.press('Escape');
  release();

  for (const line of [/assignee: "?tomas/, /- \[x\] one\n- \[x\] two/, /labels: \["?mail"?, "?tablet"?\]/]) {
    await until(line, () => line.test(board.card('TS-14')));
  }
  assert.equal(await editor.inputValue(), 'First thought, and a second');
  await board.press('Save');
  await editor.waitFor({ state: 'detached' });
  assert.match(board.card('TS-14'), /First thought, and a second/);
});

journey(
  'a half-typed date clears nothing, and Back saves the field that is left',
  {},
  async (board, page) => {
    await board.tile('TS-14').click();
    await page.locator('#set-deadline').fill('2031-05-06');
    await page.keyboard.press('Enter');
    await board.sees('Deadline: 2031-05-06', board.panel);
    await page.keyboard.press('Backspace');
    await page.locator('#set-assignee').fill('olga');
    await board.sees('This is not a whole date.', board.panel);
    await page.goBack();
    await until('the assignee', () => /assignee: "?olga/.test(board.card('TS-14')));
    assert.match(board.card('TS-14'), /deadline: "?2031-05-06/);
  },
);

journey('what was typed outlives a broken configuration, and its card', {}, async (board, page) => {
  await board.goTo('card=TS-14');
  await board.press('Edit Summary');
  const editor = board.panel.locator('textarea[aria-label=Summary][rows="6"]');
  await editor.fill('An hour of thinking');
  const sound = board.read('tarnvel.yml');
  const refused = page.waitForResponse((reply) => reply.url().endsWith('/card/TS-14') && !reply.ok());
  board.edit('tarnvel.yml', (text) => `${text}\n: [`);
  await refused;
  await board.sees('What you see may be out of date');
  await board.inspect('broken configuration');
  assert.ok(await isFocused(editor));
  board.edit('tarnvel.yml', () => sound);
  await page.locator('.lost').waitFor({ state: 'detached' });

  await page.locator('#set-labels').click();
  fs.rmSync(path.join(board.hub, board.cardFile('TS-14')));
  await board.sees('There is no card TS-14');
  await board.sees('An hour of thinking', board.panel);
  await board.inspect('card gone');
  page.complaints = page.complaints.filter((text) => !/status of (404|500)/.test(text));
});

journey('a card that has the key of another one cannot move that one', {}, async (board, page) => {
  const twin = 'cards/members/zz-copy.md';
  fs.writeFileSync(path.join(board.hub, twin), board.card('TS-14').replace(/task: .*/, 'task: A copy'));
  const tiles = page.locator('.tile', { hasText: 'TS-14' });
  await tiles.nth(1).waitFor();
  const shadowed = tiles.filter({ hasText: 'Key used twice' });
  const before = [board.card('TS-14'), board.read(twin)];
  await shadowed.dragTo(board.lane('In Progress'));
  await board.inspect('key used twice');
  await board.tile('TS-8').dragTo(board.lane('In Progress'));
  await until('the other move', () => /status: "?In Progress/.test(board.card('TS-8')));
  assert.deepEqual([board.card('TS-14'), board.read(twin)], before);
  await board.goTo('layout=list');
  for (const name of ['Extend a loan', 'A copy'])
    await page.locator('.outline').getByRole('link', { name }).waitFor();
});
