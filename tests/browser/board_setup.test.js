// A person sets up a project, and goes on from there in her own words.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import fs from 'node:fs';
import { journey } from './board.js';
import { until } from './support.js';

const WORDS = 'Guests ring us up to ask for a berth. We want them to book online.';
const PLAN = {
  sections: [
    {
      name: 'berths',
      title: 'Berths',
      cards: [{ title: 'A plan of the harbour', hours: 3 }, { title: 'Gold taps' }],
    },
  ],
};

/** The folder of the only hub that was made in the machine's home. */
function findHub(board) {
  const home = board.machine.path('home');
  const name = fs.readdirSync(home).find((entry) => fs.existsSync(`${home}/${entry}/tarnvel.yml`));
  board.hub = `${home}/${name}`;
}

journey(
  'what she wrote in the wizard is what the agent plans from',
  { example: false },
  async (board, page) => {
    await board.press('New hub');
    await board.inspect('wizard 1');
    await board.press('Continue');
    await page.getByLabel('Name of the project').fill('Harbour Bookings');
    assert.equal(await page.getByLabel('Project code').inputValue(), 'HB');
    await page.getByLabel('What do you need?').fill(WORDS);
    await page.getByLabel('Folder').fill(board.machine.path('home'));
    await board.inspect('wizard 2');
    await board.press('Continue');
    const pick = (name, text) =>
      page
        .locator('input[type=file]')
        .first()
        .setInputFiles({ name, mimeType: 'text/markdown', buffer: Buffer.from(text) });
    await pick('berths.md', 'There are 40.');
    await board.sees('berths.md');
    await pick('film.mp4', 'As if it were large.');
    const refused = { status: 413, json: { ok: false, error: 'file exceeds files.max_mb cap (25 MB)' } };
    await page.route('**/files', (route) =>
      route.request().postData().includes('film.mp4') ? route.fulfill(refused) : route.fallback(),
    );
    await board.press('Add a file or a folder');
    await page.keyboard.type('/nowhere/prices.md');
    await board.inspect('wizard 3');
    await board.press('Continue');
    await board.press('Create the hub');

    await board.sees('2 documents are missing');
    await board.sees('/nowhere/prices.md is not there.');
    await board.sees('“film.mp4” is too large for a hub.');
    await board.inspect('wizard 5');
    await pick('prices.md', 'A night: 20');
    await board.sees('prices.md is taken in');
    findHub(board);
    assert.equal(board.read('cards/_files/berths.md'), 'There are 40.');
    assert.equal(board.read('cards/_files/prices.md'), 'A night: 20');

    await page.getByRole('link', { name: 'Open the board' }).click();
    const words = page.getByLabel('What shall be built first?');
    assert.equal(await words.inputValue(), WORDS);
    await board.inspect('first board');
    board.plan({ say: `\`\`\`json\n${JSON.stringify(PLAN)}\n\`\`\`` });
    await board.press('Let the agent propose a plan');
    await page.getByLabel('Create “Gold taps”').uncheck();
    assert.ok(board.agentLog().includes(WORDS));
    await board.press('Create 1 card');
    await board.tile('HB-1').waitFor();
    assert.match(board.card('HB-1'), /A plan of the harbour/);
  },
);

journey(
  'without an agent she is told so first, and cards still need their evidence',
  { example: false, agent: false },
  async (board, page) => {
    await board.press('New hub');
    await page.getByText('Recurring checklist').click();
    for (const [label, text] of [
      ['Legal name', 'Kettle Lane e.V.'],
      ['Country', 'DE'],
      ['Period', '2026'],
    ])
      await page.getByLabel(label).fill(text);
    await board.press('Continue');
    await page.getByLabel('Name of the project').fill('Year End');
    await page.getByText('Short name, description, sections').click();
    assert.equal(await page.getByLabel('Short name').inputValue(), 'year-end');
    await page.getByLabel('Short name').fill('Year End!');
    execFileSync('git', ['init', '--quiet', board.machine.path('code/ledger')]);
    await page.getByLabel('Folder').fill(board.machine.path('code'));
    await board.press('Continue');
    await page.getByLabel('ledger').check();
    await board.press('Back');
    await page.getByLabel('Folder').fill(board.machine.path('home'));
    await board.press('Continue');
    await page.getByLabel('ledger').click();
    await board.sees('No repository lies in that folder.');
    await board.press('Continue');
    await board.press('Add a person');
    await page.keyboard.type('Ines');
    // One leads out of the line, the other to the next.
    for (const key of ['Enter', 'Enter']) await page.keyboard.press(key);
    await page.keyboard.type('Tomas');
    await page.getByLabel('Sign-ins').fill('bank: hunter2');
    await board.inspect('wizard 4');
    await board.press('Create the hub');

    await board.sees('The project id must be');
    await board.inspect('wizard 2 refusing');
    await page.getByLabel('Short name').fill('year-end');
    for (const name of ['Continue', 'Continue', 'Create the hub']) await board.press(name);
    await board.sees('Year End is ready');
    await page.getByRole('link', { name: 'Open the board' }).click();
    await board.sees('No agent on this computer yet');
    await board.inspect('first board without an agent');
    assert.doesNotMatch(await page.evaluate(() => JSON.stringify([localStorage, sessionStorage])), /hunter2/);
    findHub(board);
    assert.match(
      board.read('tarnvel.yml'),
      /legal_name: "?Kettle Lane e\.V\.[^]*Ines[^]*Tomas|Ines[^]*Tomas[^]*legal_name: "?Kettle Lane e\.V\./,
    );

    await board.press('New job');
    await board.dialog.getByLabel('Title').fill('Close the books');
    await board.confirm('Create job');
    await board.press('Let the agent propose them', board.panel);
    await board.press('Start');
    await board.sees('This needs an agent, and there is none on this computer yet.', board.dialog);
    await board.confirm('Cancel');
    await board.press('Add cards', board.panel);
    await board.dialog.getByLabel('Title').fill('Count the cash');
    await board.confirm('Add');
    await board.panel.getByRole('link', { name: /Count the cash/ }).click();
    await board.panel.locator('.box').last().click();
    await until('the tick', () => /- \[x\]/.test(board.card('YE-2')));
    const handOver = async () => {
      await page.locator('#set-status').click();
      await board.choose('To Review');
    };
    await handOver();
    await board.sees('This is missing.', board.panel);
    await board.inspect('evidence missing');
    await page.getByLabel('Proof').fill('cash-count.pdf');
    await page.keyboard.press('Enter');
    await until('the proof', () => board.card('YE-2').includes('cash-count.pdf'));
    await handOver();
    await board.panel.getByRole('button', { name: /^Accept/ }).waitFor();

    await board.goTo('view=agent');
    await page.getByLabel('Request to the agent').fill('Prepare the filing');
    await board.press('Start');
    await board.sees('your words wait for the next agent session');
    assert.match(board.read('cards/_inbox.md'), /Prepare the filing/);
  },
);
