// A person looks after the runner of their computer in its status page.
import assert from 'node:assert/strict';
import { once } from 'node:events';
import fs from 'node:fs';
import http from 'node:http';
import path from 'node:path';
import { json } from 'node:stream/consumers';
import { test } from 'node:test';
import { Machine, SOURCES, barriers, freePort, launchBrowser, openPage, until } from './support.js';

const COMPANY = 'Acme <b>& Sons</b>';

/** Pairs for the code "good", and knows only the token that it gave last. */
async function startCloud() {
  const cloud = { token: '', reports: [] };
  const answer = (route, body, authorization) => {
    if (route === 'pair') {
      if (body.code !== 'good') return [400, { error: 'this pairing code has expired' }];
      cloud.token = `token-${Date.now()}`;
      return [
        200,
        { token: cloud.token, org: 'acme', company: COMPANY, workspace_name: 'Shop', runner: 'r1' },
      ];
    }
    if (authorization !== `Bearer ${cloud.token}`) return [401, {}];
    if (route === 'hubs')
      return [
        200,
        {
          hubs: [
            { guid: 'g1', name: 'Web shop' },
            { guid: 'g2', name: 'Payroll' },
          ],
        },
      ];
    if (route === 'report') return [200, { id: `report-${cloud.reports.push(body)}` }];
    return [200, { job: null }];
  };
  cloud.server = http.createServer(async (request, response) => {
    const body = await json(request).catch(() => ({}));
    const [status, reply] = answer(path.basename(request.url), body, request.headers.authorization);
    response.writeHead(status).end(JSON.stringify(reply));
  });
  await once(cloud.server.listen(0, '127.0.0.1'), 'listening');
  // A test that fails ends all the same.
  cloud.server.unref();
  cloud.url = `http://127.0.0.1:${cloud.server.address().port}`;
  return cloud;
}

test('a person connects the computer, pauses it, mends it and quits', async (t) => {
  const browser = await launchBrowser();
  t.after(() => browser.close());
  const [cloud, port] = await Promise.all([startCloud(), freePort()]);
  const machine = new Machine({
    TARNVEL_CLAUDE: path.join(SOURCES, 'tests/fake_agent.py'),
    TARNVEL_RUNNER_POLL: '0.1',
    TARNVEL_NO_WINDOW: '1',
  });
  t.after(() => machine.close());
  const file = (name) => machine.path('registry', name);
  const settings = () => JSON.parse(fs.readFileSync(file('machine.json')));

  const app = machine.start('runner', 'app', '--port', String(port));
  await until('the app', () => fs.existsSync(file('app.json')));
  const page = await openPage(browser, { viewport: { width: 780, height: 720 } });
  const press = (name, within = page) => within.getByRole('button', { name, exact: true }).click();
  const turnTo = (name) => page.getByRole('link', { name, exact: true }).click();
  const sees = (text) => page.getByText(text).first().waitFor();
  const verdict = (name) => page.getByRole('heading', { name, exact: true }).waitFor();
  const dialog = page.getByRole('dialog');
  await page.goto(`http://127.0.0.1:${port}/`);

  await t.test('a wrong code is refused and keeps what was typed; the right one connects', async () => {
    await verdict('Connect this computer');
    await page.getByLabel('Address', { exact: true }).fill(cloud.url);
    await page.getByLabel('Pairing code').fill('stale');
    await press('Connect');
    await sees('This pairing code has expired');
    assert.deepEqual(await barriers(page), []);

    await page.getByLabel('Pairing code').fill('good');
    await page.keyboard.press('Enter');
    await verdict('All is well');
    await page.getByRole('heading', { name: COMPANY }).waitFor();
    assert.equal(await page.getByLabel('Pairing code').count(), 0);
  });

  await t.test('pause and resume', async () => {
    await press('Pause');
    await verdict('Paused');
    assert.ok(fs.existsSync(file('paused')));
    await page.keyboard.press('Enter');
    await verdict('All is well');
  });

  await t.test('the command line reaches the open page', async () => {
    await page.waitForResponse('**/api/state');
    machine.run('runner', 'connect');
    await page.getByLabel('Pairing code').waitFor();
    await press('Cancel');
  });

  await t.test('an account that has forgotten the computer is connected again', async () => {
    cloud.token = 'revoked';
    await verdict('Needs your attention');
    await page.emulateMedia({ colorScheme: 'dark' });
    assert.deepEqual(await barriers(page), []);
    await press('Connect again');
    await dialog.getByLabel('Pairing code').fill('good');
    await press('Connect', dialog);
    await verdict('All is well');
  });

  await t.test('settings are saved, or say why not', async () => {
    await turnTo('Settings');
    await page.getByLabel('All projects').uncheck();
    await press('Fetch the list of projects');
    await sees('2 project(s) listed');
    assert.ok(!(await page.getByLabel('All projects').isChecked()), 'what was not saved yet stays');
    await page.getByLabel('Payroll').uncheck();
    await page.waitForResponse('**/api/state');
    await press('Save choice');
    await sees('Saved.');
    assert.deepEqual(settings().allow, { hubs: ['g1'], types: ['*'] });

    await page.getByLabel('Longest summary').fill('12');
    await press('Save limit');
    await sees('The cap must be at least 200 characters');
    await page.getByLabel('Manual').check();
    await until('the policy', () => settings().update_policy === 'manual');
    await press('Update now');
    await sees('This engine was not installed by the runner');
    assert.deepEqual(await barriers(page), []);
  });

  await t.test('a forged key is refused, and costs the person none of their own', async () => {
    const people = () => JSON.parse(fs.readFileSync(file('people.json')));
    const key = (text, accepted) => ({ key: btoa(text), handle: 'ada', accepted, at: '' });
    fs.writeFileSync(
      file('people.json'),
      JSON.stringify({ u1: { keys: [key('hers', true), key('forged', false)] } }),
    );
    await page.getByRole('button', { name: /^Accept [0-9a-f]{4} / }).waitFor();
    await turnTo('Status');
    await press('Not theirs');
    await until('the key is gone', () => people().u1.keys.length === 1);
    assert.deepEqual(people().u1.keys, [key('hers', true)]);
    await page.getByText('a key that is new to this computer').waitFor({ state: 'detached' });
  });

  await t.test('the log is shown and a report sent', async () => {
    await turnTo('Activity');
    await sees('⏸ Pause — the running job finishes');
    await press('Report a problem');
    await dialog.getByLabel('What went wrong?').fill('It was slow');
    await press('Send', dialog);
    await sees('Your last report, number report-1');
    assert.equal(cloud.reports[0].reason, 'It was slow');
    assert.deepEqual(await barriers(page), []);
  });

  await t.test('where no window can be opened, the page goes on', async () => {
    await page.clock.install();
    await page.waitForResponse('**/api/log?*');
    await page.route('**/api/window', async (route) => {
      await page.clock.runFor(10_000);
      await route.continue();
    });
    await press('Open in a window of its own');
    await sees('No window could be opened.');
    await page.waitForResponse('**/api/state');
  });

  await t.test('removing and quitting ask first', async () => {
    await turnTo('Status');
    await press('Remove');
    await press('Cancel', dialog);
    await press('Remove');
    await press('Remove', dialog);
    await verdict('Connect this computer');

    await press('Quit');
    await press('Quit', dialog);
    await verdict('The runner has quit');
    assert.deepEqual(await app.ended, [0, null]);
  });

  assert.deepEqual(
    page.complaints.filter((text) => !text.includes('status of 400')),
    [],
  );
});
