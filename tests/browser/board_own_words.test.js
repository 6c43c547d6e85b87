// Hubs that do not speak as the usual one does: a pack with other words for everything, and people who write Russian.
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { journey } from './board.js';
import { SOURCES, until } from './support.js';

const HUBS = path.join(SOURCES, 'tests/hubs');
const answerInJson = (answer) => ({ say: `\`\`\`json\n${JSON.stringify(answer)}\n\`\`\`` });

/** Statuses, tiers and measures of the software pack. */
const USUAL_WORDS = /\b(stor(y|ies)|epics?|to do|in progress|to test|revise|hours?|estimates?)\b/gi;

/** Notes the usual words that the page says. */
async function expectOwnWords(board, name) {
  const said = (await board.page.locator('body').innerText()).match(USUAL_WORDS) ?? [];
  board.flaws.push(...said.map((word) => `${name} says “${word}”`));
}

async function moveOn(board, key, ...statuses) {
  for (const status of statuses) {
    await board.page.locator('#set-status').click();
    await board.choose(status);
    await until(status, () => board.card(key).includes(`status: ${status}\n`));
    // The next menu is made of what the page knows by then.
    await board.panel.getByRole('button', { name: `Status: ${status}`, exact: true }).waitFor();
  }
}

/** Builds the dashboard site, and opens its first page; the address of the others. */
async function openSite({ machine, hub, page }) {
  machine.run('--hub', hub, 'site', 'build');
  const site = 'http://localhost/';
  await page.route(`${site}**`, (route) => {
    const name = decodeURIComponent(new URL(route.request().url()).pathname);
    return route.fulfill({ path: path.join(hub, 'site', name) });
  });
  await page.goto(`${site}index.html`);
  return site;
}

journey(
  'a recipe goes from the wizard to the shelf in the words of its bakery',
  {
    example: false,
    prepare: ({ machine }) => (machine.env.TARNVEL_PACKS_DIR = path.join(HUBS, 'packs')),
  },
  async (board, page) => {
    const home = board.machine.path('home');
    await board.press('New hub');
    await page.getByRole('radio', { name: /^Bakery/ }).check();
    await page.getByLabel('Name of the shop').fill('Crumb & Co');
    await page.getByLabel('Ovens').fill('one of stone');
    await board.press('Continue');
    await page.getByLabel('Name of the project').fill('Crumb & Co');
    await page.getByLabel('Folder').fill(home);
    for (const name of ['Continue', 'Continue', 'Add a person']) await board.press(name);
    await page.getByLabel('Name', { exact: true }).fill('Ines');
    await expectOwnWords(board, 'team');
    await board.press('Create the hub');
    await page.getByRole('link', { name: 'Open the board' }).click();
    await board.sees('What shall be built first?');
    await expectOwnWords(board, 'first board');
    board.hub = path.join(
      home,
      fs.readdirSync(home).find((name) => fs.existsSync(path.join(home, name, 'tarnvel.yml'))),
    );

    await board.press('Write a single occasion instead');
    await board.dialog.getByLabel('Title').fill('Easter');
    await board.dialog.getByLabel('Request').fill('Something sweet that keeps for a week.');
    await expectOwnWords(board, 'new occasion');
    await board.confirm('Create occasion');
    board.plan(answerInJson({ cards: [{ title: 'Plaited loaf', summary: 'With raisins.' }] }));
    await board.press('Let the agent propose them', board.panel);
    await board.confirm('Start');
    await page.getByLabel('Create “Plaited loaf”').waitFor();
    await expectOwnWords(board, 'proposal');
    for (const told of ['Ovens: one of stone', 'Weigh everything in grams.', 'the Recipe cards'])
      assert.ok(board.agentLog().includes(told), told);
    await board.press('Create 1 card');
    await board.panel.getByRole('link', { name: /Plaited loaf/ }).click();

    await board.sees('All flours are in stock', board.panel);
    await moveOn(board, 'CC-2', 'In the oven', 'Tasting');
    await board.panel.getByRole('button', { name: "On to Chef's tasting" }).waitFor();
    await board.inspect('bakery review');
    await expectOwnWords(board, 'review');
    await board.pressUntil('a', 'the second review', () =>
      /status: .*Chef's tasting/.test(board.card('CC-2')),
    );
    await board.goTo('card=CC-2');
    await board.accept('CC-2');
    await until('the shelf', () => /^ {2}status: On the shelf$/m.test(board.card('CC-2')));
    assert.match(
      board.card('CC-2'),
      /type: recipe\n[^]*oven: Stone\n[^]*## 🥣 Dough[^]*ACCEPTED → \*\*On the shelf/,
    );
    assert.doesNotMatch(board.card('CC-2'), /hours|issueType|Database/i);

    for (const [view, text] of [
      ['layout=list', '1 of 1 done'],
      ['view=plan', 'Plan the project'],
      ['view=releases&release=%2B', 'Plaited loaf'],
      ['view=settings&tab=workflow', 'Allowed moves'],
    ]) {
      await board.goTo(view);
      await board.sees(text);
      await expectOwnWords(board, view);
    }

    const site = await openSite(board);
    await page.getByText('On the shelf (1)').click();
    await board.picture('bakery site');
    for (const name of ['flow.html', 'about.html', 'bread/easter/cc-2.html']) {
      await page.goto(site + name);
      await expectOwnWords(board, name);
    }
  },
);

journey(
  'sections and cards in Russian stay apart, are accepted, and are found',
  {
    example: false,
    prepare(board) {
      const home = board.machine.path('home');
      board.machine.run('hub', 'create', path.join(HUBS, 'russian.yml'), '--in', home);
      board.hub = path.join(home, 'hub');
    },
  },
  async (board, page) => {
    const words = page.getByLabel('What shall be built first?');
    assert.match(await words.inputValue(), /^Покупатели хотят платить картой/);
    board.plan(
      answerInJson({
        sections: [
          { title: 'Оплата', cards: [{ title: 'Принимать карты', hours: 3 }] },
          { title: 'Возвраты', cards: [{ title: 'Вернуть деньги', hours: 2 }] },
          { title: 'Отзывы', cards: [{ title: 'Собирать отзывы покупателей', hours: 2 }] },
        ],
      }),
    );
    await board.press('Let the agent propose a plan');
    await board.press('Create 3 cards');
    await board.tile('RM-3').waitFor();
    assert.match(board.agentLog(), /Write all texts in the language \\"ru\\"/);
    const sections = ['RM-1', 'RM-2', 'RM-3'].map((key) => board.cardFile(key).split(path.sep)[1]);
    assert.equal(sections[0], 'oplata');
    assert.equal(new Set(sections).size, 3);

    await board.goTo('layout=list');
    await board.sees('Возвраты');
    await page.getByRole('link', { name: 'Вернуть деньги' }).click();
    await moveOn(board, 'RM-2', 'In Progress', 'To Test');
    await board.panel.getByLabel('Your words').fill('Деньги приходят за день.');
    await board.inspect('russian review');
    await board.accept('RM-2');
    await until('the end', () =>
      /status: Done\n[^]*ACCEPTED.*: Деньги приходят за день\./.test(board.card('RM-2')),
    );

    await openSite(board);
    await page.getByRole('link', { name: 'Возвраты' }).first().waitFor();
    await board.picture('russian site');
    await page.getByRole('textbox', { name: 'Search' }).click();
    await page.keyboard.type('отзывы');
    await until('a result', async () => {
      await page.keyboard.press('Space');
      return page.locator('.md-search-result__item', { hasText: 'Собирать отзывы' }).count();
    });
    await board.picture('russian site search');
  },
);
