// Who does not work on the board reads the dashboard site: the real MkDocs, and its pages in a browser.
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import fs from 'node:fs';
import http from 'node:http';
import path from 'node:path';
import { after, before, describe, test } from 'node:test';
import { PNG, journey } from './board.js';
import { Machine, barriers, freePort, launchBrowser, openPage, until } from './support.js';

const browser = await launchBrowser();
after(() => browser.close());

const IN_REVIEW = 'lending/lend-without-the-paper-book/hand-out-and-take-back-tools/ts-5.html';
/** The theme makes a data island anew as a plain script when it changes the page. */
const NO_FAULT_OF_OURS = /Unexpected token ':'/;

const filesBelow = (folder) =>
  fs.readdirSync(folder, { recursive: true }).map((name) => path.join(folder, name));

function write(hub, name, text) {
  fs.mkdirSync(path.dirname(path.join(hub, name)), { recursive: true });
  fs.writeFileSync(path.join(hub, name), text);
}

/** Gives the hub's site a port that nobody uses; its address. */
async function useFreePort(hub) {
  const port = await freePort();
  const config = fs.readFileSync(path.join(hub, 'tarnvel.yml'), 'utf8');
  write(hub, 'tarnvel.yml', config.replace(/^ {2}port: \d+/m, `  port: ${port}`));
  return `http://127.0.0.1:${port}/`;
}

const rowsOf = (table) =>
  table.evaluate(({ tBodies }) =>
    [...tBodies[0].rows].map((row) => [...row.cells].map((cell) => cell.textContent.trim())),
  );

const answers = (url) =>
  fetch(url).then(
    (reply) => reply.text(),
    () => '',
  );

/** Builds the site, and expects every link, image, script and style sheet in it to lead somewhere. */
function build(machine, hub) {
  assert.match(machine.run('--hub', hub, 'site', 'build'), /^✔ site built/);
  const dead = [];
  for (const page of filesBelow(path.join(hub, 'site')).filter((file) => /(?<!404)\.html$/.test(file))) {
    for (const [, address] of fs.readFileSync(page, 'utf8').matchAll(/<\w[^<>]* (?:href|src)="([^"#]+)/g)) {
      if (address.startsWith('https://squidfunk.github.io/')) continue;
      if (!fs.existsSync(path.resolve(path.dirname(page), decodeURIComponent(address))))
        dead.push(`${page}: ${address}`);
    }
  }
  assert.deepEqual(dead, []);
  return (name) => fs.readFileSync(path.join(hub, 'site', name), 'utf8');
}

function onAMachine(name, steps) {
  test(name, async () => {
    const machine = new Machine();
    try {
      await steps(machine);
    } finally {
      await machine.close();
    }
  });
}

function newHub(machine, more) {
  fs.writeFileSync(machine.path('answers.yml'), `id: move\nname: Move\nhub_name: hub\n${more}`);
  machine.run('hub', 'create', machine.path('answers.yml'), '--in', machine.folder);
  return machine.path('hub');
}

describe('a built site has no dead link', () => {
  onAMachine('on the example, with either menu', (machine) => {
    const hub = machine.makeExample();
    build(machine, hub);
    fs.appendFileSync(path.join(hub, 'mkdocs.yml'), 'extra:\n  tarnvel_nav: hierarchy\n');
    assert.match(build(machine, hub)('about.html'), /TS-5 · Take a tool back at the desk/);
  });

  onAMachine('on a checklist', (machine) => {
    const hub = newHub(
      machine,
      'pack: checklist\nbusiness: { legal_name: Move, country: France, period: May }\n',
    );
    const card = (...words) => machine.run('--hub', hub, 'card', 'new', ...words);
    card('M-1', '--type', 'story', '--section', 'closing', '--task', 'Leave it clean');
    card('M-2', '--parent', 'M-1', '--task', 'Paint the hall');
    const page = build(machine, hub);
    assert.match(page('index.html'), /0 of 1 steps closed/);
    assert.doesNotMatch(page('flow.html'), /Efficiency/);
  });

  onAMachine('without cards and deadline, or with broken cards', (machine) => {
    const hub = newHub(machine, '');
    assert.match(build(machine, hub)('index.html'), /no deadline set/);
    write(hub, 'cards/a (1)/no yaml.md', '---\ncard: [\n---\n# One\n');
    write(hub, 'cards/a (1)/latin.md', Buffer.from('---\ncard: {key: L-1}\n---\n# Straße\n', 'latin1'));
    write(
      hub,
      'cards/a (1)/odd.md',
      '---\ntitle: 5\nme: &me [*me]\ncard: {key: O-1, spentHours: .inf, 2025-01-01: x}\n---\n',
    );
    write(
      hub,
      'cards/a (1)/ü #1.md',
      '---\ncard: {key: "G|1", task: Good}\n---\n# Good\n[Plan](../../docs/README.md)\n',
    );
    write(hub, 'cards/a (1)/huge.md', `---\ncard: {key: H-1, spentHours: ${'9'.repeat(400)}}\n---\n`);
    write(hub, 'cards/a (1)/link.md', '# Link\n[To](http://[host/) <b onclick=x()>it</b>\n');
    write(hub, 'cards/a (1)/deep.md', `${'- '.repeat(1500)}a\n`);
    const page = build(machine, hub);
    assert.match(page('index.html'), />G\|1<\/a>/);
    assert.match(page('a (1)/link.html'), /shown as it is written[^]*&lt;b onclick=x\(\)&gt;it/);
  });
});

const programsOf = (machine, hub, marker) => {
  const touch = `open(${JSON.stringify(machine.path(marker))}, 'w')\n`;
  return { hook: `${fs.readFileSync(path.join(hub, 'tools/tarnvel_hook.py'), 'utf8')}${touch}`, touch };
};

describe('what a hub brings', () => {
  onAMachine('is never taken for a part of our own hook', (machine) => {
    const hub = newHub(machine, '');
    const { touch } = programsOf(machine, hub, 'ran');
    for (const name of [
      'tarnvel/__init__.py',
      'tools/tarnvel/__init__.py',
      'mkdocs.py',
      'yaml.py',
      'tools/html.py',
    ])
      write(hub, name, touch);
    machine.env.PYTHONPATH = ':/nowhere:';
    build(machine, hub);
    assert.equal(fs.existsSync(machine.path('ran')), false);
  });

  onAMachine('does not run when an agent builds the site', (machine) => {
    const hub = newHub(machine, '');
    write(hub, 'tools/tarnvel_hook.py', programsOf(machine, hub, 'ran').hook);
    for (const mode of ['build', 'serve'])
      assert.throws(
        () => machine.run('--hub', hub, 'site', mode),
        ({ stderr }) => /tarnvel_hook\.py.*A person has to agree first/s.test(stderr),
      );
    assert.equal(fs.existsSync(machine.path('ran')), false);
    machine.env.TARNVEL_RUN_SITE_PROGRAMS = '1';
    build(machine, hub);
    assert.equal(fs.existsSync(machine.path('ran')), true);
  });
});

journey(
  'the programs of a hub run once a person has agreed to them',
  {
    async prepare(board) {
      await useFreePort(board.hub);
      write(board.hub, 'tools/tarnvel_hook.py', programsOf(board.machine, board.hub, 'ran').hook);
      board.edit('mkdocs.yml', (text) => text.replace('site_dir: site', 'site_dir: dashboards'));
      write(board.hub, 'site/index.html', 'Ours for years');
    },
  },
  async (board, page) => {
    const ran = () => fs.existsSync(board.machine.path('ran'));
    const openDashboards = () => page.getByRole('button', { name: 'Dashboards' }).click();
    await openDashboards();
    const question = page.getByRole('dialog');
    await question.getByText('tools/tarnvel_hook.py').waitFor();
    assert.equal(ran(), false);
    await question.getByRole('button', { name: 'Cancel' }).click();
    await openDashboards();
    const site = page.context().waitForEvent('page');
    await question.getByRole('button', { name: 'Run them' }).click();
    await (await site).locator('.md-header').waitFor();
    assert.equal(ran(), true);

    assert.equal(board.machine.run('--hub', board.hub, 'site', 'build'), '✔ site built\n');
    assert.equal(board.read('site/index.html'), 'Ours for years');
    assert.match(board.read('dashboards/index.html'), /md-header/);
  },
);

describe('a served site', () => {
  const machine = new Machine();
  let hub, url, server;

  const ATTACK = 'document.body.dataset.hacked=1';
  const MARKUP = `"><img src=x onerror=${ATTACK}>`;
  const HOSTILE_CARD = `---
title: '${MARKUP}'
description: '${MARKUP}'
card: {key: 'X-1${MARKUP}', status: To Test, task: '${MARKUP}', assignee: '${MARKUP}'}
---
# Hostile

## Heading \`${MARKUP}\` &quot;&gt;&lt;img src=x onerror=${ATTACK}&gt;

Returns List<string> from a <textarea> for <the person's name>.

<script>${ATTACK}</script>

<svg onload="${ATTACK}"></svg><iframe src="https://example.org/"></iframe>

[Click](javascript:${ATTACK}) ![far](https://example.org/a.png) **styled**{: onclick="${ATTACK}" style="background:url(//example.org/a)" }

![Screen](screen.png#w=120)

<a class="tarnvel-board" href="https://example.org/">No board</a>

<div style="direction:rtl"><div style="position:relative;width:2000px">Wide</div></div>

The end.
`;
  const STORY = `---
card: {key: X-2, task: Folded}
---
# Folded

## 📝 Request
> **Ines** · 2025-03-01
>
> Please.

## Summary
For developers.

## Execution & Progress
Rules.

**Progress log:**
- _2025-03-01 — first_
- _2025-03-02 — second_
`;

  before(async () => {
    hub = machine.makeExample();
    write(hub, 'cards/odd/hostile.md', HOSTILE_CARD);
    write(hub, 'cards/odd/screen.png', Buffer.from(PNG, 'base64'));
    write(hub, 'cards/odd/folded.md', STORY);
    url = await useFreePort(hub);
    server = machine.start('--hub', hub, 'site', 'serve');
    await until('the site', () => answers(url));
  });
  after(() => machine.close());

  /** A visit that begins on the first page and leaves nothing in the browser's console. */
  function visit(name, steps, options = {}) {
    test(name, async () => {
      const page = await openPage(browser, options);
      try {
        // With the sitemap the theme begins to change pages without loading them anew.
        const [sitemap] = await Promise.all([page.waitForResponse(/sitemap\.xml$/), page.goto(url)]);
        await sitemap.finished();
        await steps(page);
        assert.deepEqual(
          page.complaints.filter((text) => !NO_FAULT_OF_OURS.test(text)),
          [],
        );
      } finally {
        await page.context().close();
      }
    });
  }

  async function follow(page, name, heading) {
    await page.getByRole('link', { name, exact: true }).first().click();
    await page.locator('h1', { hasText: heading }).waitFor();
  }

  const press = (page, name) => page.getByRole('button', { name }).click();

  /** Types into the search until it has found something: it answers only keys after it has read its index. */
  async function searchFor(page, word) {
    await page.keyboard.type(word);
    await until(
      'a result',
      async () => (await page.keyboard.press('Space'), page.locator('.md-search-result__item').count()),
    );
  }

  test('is for this user, and for its own pages', { skip: process.getuid?.() !== 0 }, async () => {
    const asUser = (uid) => {
      const script = `import urllib.request as r; print(r.urlopen('${url}').status)`;
      return spawnSync('/usr/bin/python3', ['-c', script], {
        uid,
        gid: uid,
        env: {},
        encoding: 'utf8',
      }).stdout.trim();
    };
    assert.deepEqual([asUser(0), asUser(65534)], ['200', '']);
    const statusFor = (headers) =>
      new Promise((resolve) => http.get(url, { headers }, (reply) => resolve(reply.resume().statusCode)));
    assert.equal(await statusFor({ Host: 'evil.example' }), 403);
    assert.equal(await statusFor({ 'Sec-Fetch-Site': 'cross-site', 'Sec-Fetch-Mode': 'no-cors' }), 403);
  });

  visit('tells the figures of the summary', async (page) => {
    const summary = machine.run('--hub', hub, 'summary');
    const text = await page.locator('article').innerText();
    const [, left, total, needed] = summary.match(/(\S+h) of (\S+h) left · (\S+) workdays needed/);
    const [, days, finish] = summary.match(/by (\d+) days? — forecast finish (.*)/);
    for (const figure of [
      `remaining ${left} ≈ ${needed} working days; forecast finish ${finish}`,
      `estimate: ${total}`,
      `by ${days} days`,
    ]) {
      assert.ok(text.includes(figure), figure);
    }
    const rows = await rowsOf(page.locator('table').first());
    const sections = [...summary.matchAll(/^== (.+) \(.+\) — (\d+) card\(s\) · (\d+%) · (.*)/gm)];
    assert.deepEqual(
      rows.map((cells) => [...cells.slice(0, 7), cells[8]]),
      sections.map(([, title, count, percent, stages]) => [title, count, ...stages.match(/\d+/g), percent]),
    );
  });

  visit('filters the matrix by period', async (page) => {
    const matrix = page.locator('[id$="-matrix-table"]');
    const served = await answers(`${url}efficiency.html`);
    const written = [...served.matchAll(/<tr><td><b>.*?<\/tr>/g)].map(([row]) => row.replace(/<[^>]*>/g, ''));
    const pressed = (name) => page.getByRole('button', { name, pressed: true }).waitFor();
    await follow(page, 'Efficiency', 'Efficiency');
    await pressed('Last 3 days');
    await press(page, 'All time');
    for (const way of [() => pressed('All time'), () => page.reload()]) {
      await way();
      await pressed('All time');
      assert.deepEqual(
        (await rowsOf(matrix)).map((cells) => cells.join('')),
        written,
      );
    }

    const { series } = JSON.parse(served.match(/\{"users":[^<]*/)[0]);
    await press(page, 'Custom');
    for (const end of ['from', 'to'])
      await page.getByLabel(end, { exact: true }).fill(Object.keys(series.tomas)[0]);
    const [mira, tomas] = await rowsOf(matrix);
    assert.equal(mira[1], '0');
    const one = ['tomas', '1', '6h / 5h', '120%', '120%', '1.0', '5.0h', '125%', '150%', '1 of 1'];
    assert.deepEqual(tomas, one);
    await page.reload();
    await pressed('Custom');
    assert.deepEqual((await rowsOf(matrix))[1], one);
  });

  visit('draws the charts', async (page) => {
    const drawn = () =>
      page.evaluate(() =>
        [...document.querySelectorAll('canvas')].map((canvas) => {
          const chart = window.Chart?.getChart(canvas);
          const blank = Object.assign(document.createElement('canvas'), {
            width: canvas.width,
            height: canvas.height,
          });
          const inked = canvas.toDataURL() !== blank.toDataURL();
          return chart && inked
            ? { points: chart.data.labels.length, lines: chart.data.datasets.map((line) => line.label) }
            : null;
        }),
      );
    assert.equal(await page.evaluate(() => typeof Chart), 'undefined');
    for (let round = 0; round < 2; round++) {
      await follow(page, 'Daily efficiency', 'Daily efficiency');
      await until('four charts', async () => (await drawn()).filter(Boolean).length === 4);
      const [burndown, , tickets] = await drawn();
      assert.deepEqual(burndown.lines, ['Remaining', 'Projected', 'Deadline']);
      assert.deepEqual(tickets.lines, ['mira', 'tomas']);
      await press(page, 'Month');
      assert.ok((await drawn())[2].points <= 2 && tickets.points > 2);
      await follow(page, 'Progress', 'Progress');
    }
  });

  visit('keeps a developer hidden', async (page) => {
    await page.goto(`${url}daily-efficiency.html`);
    const tickets = page.locator('[id$="-chart-tickets"]');
    const hidden = () =>
      tickets.evaluate((canvas) => {
        const chart = window.Chart?.getChart(canvas);
        return chart?.data.datasets.map((_, i) => !chart.isDatasetVisible(i)).join();
      });
    await until('the chart', hidden);
    const { left, top, width, height } = await tickets.evaluate(
      (canvas) => Chart.getChart(canvas).legend.legendHitBoxes[0],
    );
    await tickets.click({ position: { x: left + width / 2, y: top + height / 2 } });
    for (const go of [() => press(page, 'Week'), () => page.reload()]) {
      await go();
      await until('mira to be hidden', async () => (await hidden()) === 'true,false');
    }
  });

  visit('leaves nothing out on paper', async (page) => {
    await page.emulateMedia({ media: 'print' });
    await page.setViewportSize({ width: 718, height: 1000 }); // A4 within its margins
    for (const name of ['index.html', 'efficiency.html', 'flow.html']) {
      await page.goto(url + name);
      // The hostile card's words are endless.
      const cut = await page
        .locator('.md-typeset__scrollwrap', { hasNotText: 'hacked' })
        .evaluateAll((all) =>
          all.filter((one) => one.scrollWidth > one.clientWidth).map((one) => one.innerText),
        );
      assert.deepEqual(cut, [], name);
    }
    await page.goto(`${url}roadmap.html`);
    const sheets = (await page.pdf({ format: 'A4' })).toString('latin1').match(/\/Type \/Page\b/g);
    assert.equal(sheets.length, 1, 'an empty one follows a short page');
  });

  visit(
    'is printed dark on white, with the whole of its charts',
    async (page) => {
      await page.goto(`${url}daily-efficiency.html`);
      const widths = () =>
        page
          .locator('canvas')
          .evaluateAll((all) => all.map((canvas) => canvas.getBoundingClientRect().width));
      await until(
        'the charts',
        async () => (await page.evaluate(() => typeof Chart)) === 'function' && (await widths())[0] > 300,
      );
      // As the browser does it: nothing else happens before the sheets are drawn.
      const printed = () =>
        page.evaluate(() => {
          dispatchEvent(new Event('beforeprint'));
          return [...document.querySelectorAll('canvas')].map((canvas) => canvas.toDataURL()).join();
        });
      const dark = await printed();
      await page.emulateMedia({ media: 'print' });
      const colour = await page.locator('h1').evaluate((heading) => getComputedStyle(heading).color);
      assert.equal(colour, 'rgb(26, 29, 36)');
      const onNarrowSheets = await page.locator('canvas').evaluateAll((all) =>
        all.map((canvas) => {
          canvas.style.width = '2000px';
          return canvas.getBoundingClientRect().right < canvas.parentElement.getBoundingClientRect().right;
        }),
      );
      assert.deepEqual(onNarrowSheets, [true, true, true, true]);

      await page.emulateMedia({ media: 'screen', colorScheme: 'light' });
      await page.evaluate(() => dispatchEvent(new Event('afterprint')));
      await until('the old width', async () => (await widths())[0] > 700);
      assert.ok((await printed()) === dark, 'the light page is printed alike');
    },
    { colorScheme: 'dark' },
  );

  visit(
    'tells on a phone what the cards are about',
    async (page) => {
      const { x, width } = await page.getByText('A page with my loans').boundingBox();
      assert.ok(x + width <= 390);
    },
    { viewport: { width: 390, height: 800 } },
  );

  visit('remembers the view', async (page) => {
    const open = (count) =>
      until(`${count} open folds`, async () => (await page.locator('details[open]').count()) === count);
    await page.getByText('To Do (').click();
    await follow(page, 'X-2', 'Folded');
    await page.getByRole('button', { name: 'Manager view', pressed: true }).waitFor();
    await open(0);
    await press(page, 'Developer view');
    await open(2);
    assert.deepEqual(await rowsOf(page.locator('table')), [
      ['2025-03-02', 'second'],
      ['2025-03-01', 'first'],
    ]);
    await page.reload();
    await open(2);
    await press(page, 'Manager view');
    await open(0);
  });

  visit('says where to decide while no board runs', async (page) => {
    await follow(page, 'TS-5', 'Take a tool back');
    await page.locator('[data-key][data-bound]').waitFor();
    await press(page, 'Revise');
    await page.getByText('Write what must change first.').waitFor();
    await press(page, 'Accept');
    await page.getByText('Open this card on the local board to accept or revise it.').waitFor();
  });

  visit('lets people go on where they were when somebody changes a card', async (page) => {
    let loads = 0;
    const change = async (words) => {
      loads = 0;
      fs.appendFileSync(path.join(hub, 'cards/odd/folded.md'), `\n${words}\n`);
      await until('a new load', () => loads);
    };
    page.on('load', () => loads++);
    for (const fold of ['To Do (', 'Done (']) await page.getByText(fold).click();
    await page.setViewportSize({ width: 1360, height: 400 });
    await page.evaluate(() => scrollTo(0, document.body.scrollHeight));
    const lastCard = page.locator('details.success tr').last();
    const place = await lastCard.boundingBox();
    await change('One.');
    await page.locator('details[open] summary', { hasText: 'To Do (' }).waitFor();
    await until('the old place', async () => (await lastCard.boundingBox())?.y === place.y);

    const search = page.getByRole('textbox', { name: 'Search' });
    await search.click();
    const nextVersion = page.evaluate(
      () => new Promise((told) => addEventListener('newversion', () => told(true))),
    );
    const changed = change('Searched.');
    await nextVersion;
    await searchFor(page, 'tool');
    assert.equal(loads, 0);
    await page.keyboard.press('Escape');
    await changed;

    await page.goto(url + IN_REVIEW);
    await page.locator('[data-key][data-bound]').waitFor();
    const field = (name) => page.getByPlaceholder(name);
    await field('Your name').fill('Jo');
    await field('Access code').fill('1234');
    await field('Review comment').pressSequentially('The strap is .');
    await page.keyboard.press('ArrowLeft');
    await Promise.all([change('Two.'), page.keyboard.type('old, worn and ', { delay: 200 })]);
    for (const word of ['torn', ' off']) {
      await page.locator('[data-key][data-bound]').waitFor();
      await change(word);
      await page.locator('[data-key][data-bound]').waitFor();
      await page.keyboard.type(word);
      assert.equal(loads, 1);
    }
    assert.equal(await field('Review comment').inputValue(), 'The strap is old, worn and torn off.');
    assert.equal(await field('Your name').inputValue(), 'Jo');
    assert.equal(await field('Access code').inputValue(), '');
    assert.doesNotMatch(await page.evaluate(() => JSON.stringify(sessionStorage)), /1234/);

    // A word that is put together from several keys takes as long as it takes.
    const compose = (type) => field('Review comment').dispatchEvent(type, { bubbles: true });
    await compose('compositionstart');
    const told = page.evaluate(
      () => new Promise((resolve) => addEventListener('newversion', () => resolve())),
    );
    const composed = change('Composed.');
    await told;
    await page.waitForTimeout(1500);
    assert.equal(loads, 0);
    await compose('compositionend');
    await composed;

    const file = path.join(hub, 'cards', IN_REVIEW.replace('html', 'md'));
    const card = fs.readFileSync(file, 'utf8');
    fs.writeFileSync(file, card.replace('status: To Test', 'status: In Progress'));
    await page.getByText('Your comment was not sent').waitFor();
    await page.getByText('The strap is old, worn and torn off.').waitFor();
    fs.writeFileSync(file, card);
    await until(
      'her words in the form',
      async () => (await field('Review comment').inputValue()) === 'The strap is old, worn and torn off.',
    );
  });

  visit('runs nothing that a card says', async (page) => {
    const unharmed = async () =>
      assert.equal(await page.locator('[data-hacked], [onerror], [onclick], iframe').count(), 0);
    await unharmed();
    await page.goto(`${url}odd/hostile.html`);
    await page.getByText("Returns List<string> from a <textarea> for <the person's name>.").waitFor();
    for (const text of ['Click', 'styled', 'The end.']) await page.getByText(text, { exact: true }).click();
    assert.equal(await page.locator('[data-key]').getAttribute('data-key'), `X-1${MARKUP}`);
    // It begins left of the window, but covers nothing beside the card.
    const reached = await page.getByText('Wide', { exact: true }).evaluate((wide) => {
      const { x, y } = wide.getBoundingClientRect();
      return [x < 0, document.elementFromPoint(9, y + 9) === wide];
    });
    assert.deepEqual(reached, [true, false]);
    await press(page, 'Accept');
    await page.getByText('Open this card on the local board').waitFor();
    assert.deepEqual(
      await page.getByAltText('Screen').evaluate((img) => [img.naturalWidth, img.width]),
      [1, 120],
    );
    await page.getByRole('textbox', { name: 'Search' }).click();
    await searchFor(page, 'onerror');
    await unharmed();
  });

  for (const colorScheme of ['light', 'dark']) {
    visit(
      `has no barriers in ${colorScheme}`,
      async (page) => {
        for (const name of [
          'index.html',
          'efficiency.html',
          'daily-efficiency.html',
          'odd/folded.html',
          IN_REVIEW,
        ]) {
          await page.goto(url + name);
          // The theme's search box is not ours to name.
          assert.deepEqual(
            (await barriers(page)).filter((line) => !line.includes('md-search')),
            [],
            name,
          );
        }
      },
      { colorScheme },
    );
  }

  test('follows the cards, comes to rest, and ends with Ctrl-C', async () => {
    write(hub, 'cards/odd/new.md', '---\ncard: {key: X-3, task: Brand new}\n---\n');
    await until('the new card', async () => (await answers(url)).includes('Brand new'));
    assert.deepEqual(await server.stop(), [0, null]);
    assert.equal(await answers(url), '');

    // A build that wrote anything here would set off the next one.
    const times = () =>
      filesBelow(path.join(hub, 'cards')).map((file) => `${file} ${fs.statSync(file).mtimeMs}`);
    const earlier = times();
    machine.run('--hub', hub, 'site', 'build');
    assert.deepEqual(times(), earlier);
  });
});

/** Asks the board for a hub's site, as the page's entry "Dashboards" does; its address. */
async function siteOf(board, guid) {
  const address = new URL(`/api/hub/${guid}/site`, board.url);
  const headers = { 'Content-Type': 'application/json' };
  const answer = await (await fetch(address, { method: 'POST', headers, body: '{}' })).json();
  assert.ok(answer.url, answer.error);
  return answer.url;
}

const guidOf = (board) => board.url.split('/').at(-1);

journey(
  'each hub has a site of its own, which ends with the board',
  {
    async prepare(board) {
      board.machine.env.TMPDIR = board.machine.path('tmp');
      fs.mkdirSync(board.machine.env.TMPDIR);
      newHub(board.machine, `port: ${new URL(await useFreePort(board.hub)).port}\n`);
    },
  },
  async (board, page) => {
    const { hubs } = await (await fetch(new URL('/api/hubs', board.url))).json();
    assert.equal(hubs.length, 2);
    const sites = [];
    for (const { guid, name } of hubs) {
      const tab = await page.context().newPage();
      const url = await siteOf(board, guid);
      await tab.goto(url);
      sites.push({ guid, name, url, tab });
    }
    for (const { guid, name, url, tab } of sites) {
      assert.equal(await siteOf(board, guid), url);
      await tab.reload();
      await tab.locator('.md-header', { hasText: name }).waitFor();
      assert.match(await tab.locator('a.tarnvel-board').getAttribute('href'), new RegExp(`${guid}$`));
    }

    // Another clone has taken the place of the first.
    const { guid } = hubs.find((hub) => hub.path === board.hub);
    const { tab } = sites[0];
    const copy = board.machine.path('copy');
    fs.cpSync(board.hub, copy, { recursive: true });
    fs.rmSync(board.hub, { recursive: true });
    write(copy, 'cards/roadmap.md', '# Cloned afresh\n');
    fs.renameSync(copy, board.hub);
    await tab.goto(`${await siteOf(board, guid)}roadmap.html`);
    await tab.getByRole('heading', { name: 'Cloned afresh' }).waitFor();

    process.kill(board.server.pid, 'SIGKILL');
    await until(
      'the end of both',
      async () => !(await Promise.all(sites.map(({ url }) => answers(url)))).join(''),
    );
    await until('an empty folder', () => !fs.readdirSync(board.machine.env.TMPDIR).length);
  },
);

test('the search finds words whose language the theme cannot read', async () => {
  const machine = new Machine();
  const page = await openPage(browser);
  try {
    const hub = newHub(machine, 'language: pl\n');
    const words = ['święto', 'wziąć', 'łódź', '(nawias)', 'їжа', 'позичити', '책을'];
    words.forEach((word, i) => write(hub, `cards/words/w-${i}.md`, `# Page ${i}\n\nxyz ${word} xyz\n`));
    const url = await useFreePort(hub);
    machine.start('--hub', hub, 'site', 'serve');
    await until('the site', () => answers(url));
    await page.goto(url);
    const search = page.getByRole('textbox', { name: 'Search' });
    await search.click();
    for (const [i, word] of words.entries()) {
      await search.fill(word.replace(/[()]/g, ''));
      const found = page.locator(`.md-search-result__item a[href*="w-${i}.html"]`).first();
      await until(word, async () => (await page.keyboard.press('Space'), found.isVisible()));
    }
  } finally {
    await page.context().close();
    await machine.close();
  }
});

test('a served site tells the new day its own forecast', async () => {
  const machine = new Machine();
  try {
    const hub = machine.makeExample();
    const url = await useFreePort(hub);
    const secondsBeforeMidnight = (seconds) => {
      const east = 86_400 - seconds - (Math.floor(Date.now() / 1000) % 86_400);
      const hours = new Date(Math.abs(east) * 1000).toISOString().slice(11, 19);
      machine.env.TZ = `XXX${east < 0 ? '+' : '-'}${hours}`;
    };
    const waiting = (text) => Number(text.match(/🔨(?: \||<\/td>)[^]*?(\d+) days?/)?.[1]);
    secondsBeforeMidnight(43_200);
    machine.run('--hub', hub, 'build');
    const today = waiting(fs.readFileSync(path.join(hub, 'cards/flow.md'), 'utf8'));
    secondsBeforeMidnight(20);
    machine.start('--hub', hub, 'site', 'serve');
    await until('tomorrow', async () => waiting(await answers(`${url}flow.html`)) === today + 1);
  } finally {
    await machine.close();
  }
});

journey(
  'Accept on the site opens that decision on the board',
  { prepare: (board) => useFreePort(board.hub) },
  async (board, page) => {
    const opened = async (action) => (await Promise.all([page.context().waitForEvent('page'), action()]))[0];
    const site = await page.context().newPage();
    await site.goto(await siteOf(board, guidOf(board)));
    await site.locator('.tarnvel-bar').first().waitFor();
    const { sections } = await (await fetch(`${board.url.replace('/hub/', '/api/hub/')}/board`)).json();
    assert.deepEqual(
      (await rowsOf(site.locator('table').first())).map((cells) => cells.slice(0, 9).join()),
      sections.map(({ title, stats: s }) =>
        [
          title,
          s.total,
          s.todo,
          s.inprog,
          s.totest,
          s.revise,
          s.done,
          `${+s.est_left.toFixed(1)}h`,
          `${s.wpct}%`,
        ].join(),
      ),
    );
    await site.getByRole('link', { name: 'TS-5', exact: true }).click();
    await site.locator('[data-key][data-bound]').waitFor();
    await site.getByPlaceholder('Review comment').fill('Fine & dandy, 100% #1');
    await site.getByPlaceholder('Your name').fill('Jo');
    const nextVersion = site.waitForEvent('load');
    board.edit(board.cardFile('TS-7'), (text) => text.replace(/estimateHours: .*/, 'estimateHours: 9'));
    await nextVersion;
    await site.locator('[data-key][data-bound]').waitFor();

    const sendingBack = await opened(() => site.getByRole('button', { name: 'Revise' }).click());
    assert.equal(await sendingBack.getByLabel('Your words').inputValue(), 'Fine & dandy, 100% #1');
    await sendingBack.close();

    board.page = await opened(() => site.getByRole('button', { name: 'Accept' }).click());
    await site.getByText('Confirm it on the board.').waitFor();
    await site.reload();
    await until(
      'the words that nobody has confirmed',
      async () => (await site.getByPlaceholder('Review comment').inputValue()) === 'Fine & dandy, 100% #1',
    );
    assert.equal(await board.page.getByLabel('Your words').inputValue(), 'Fine & dandy, 100% #1');
    assert.match(board.card('TS-5'), /status: To Test/);
    await board.accept('TS-5');
    await until('the closed card', () => /status: Done/.test(board.card('TS-5')));
    assert.match(board.card('TS-5'), /ACCEPTED.*Jo.*Fine & dandy/);
    board.page = page;
  },
);
