// A manager at the board: the real server on the example hub, the fake agent, and a page.
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { after, test } from 'node:test';
import { Machine, SOURCES, launchBrowser, openPage, until } from './support.js';

const browser = await launchBrowser();
after(() => browser.close());

/** The browser itself notes every refusal of the server, and every try while it is away. */
const NO_FAULT_OF_THE_PAGE =
  /Failed to load resource: (the server responded with a status of 4(00|09)|net::ERR_CONNECTION|net::ERR_EMPTY)/;

/** One red pixel. */
export const PNG =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP4z8DwHwAFAAH/VscvDQAAAABJRU5ErkJggg==';

export class Board {
  machine = new Machine();

  /** Without `example` the machine has no hub. */
  async open({ example = true, agent = true, prepare, ...pageOptions } = {}) {
    if (agent) {
      Object.assign(this.machine.env, {
        TARNVEL_CLAUDE: path.join(SOURCES, 'tests/fake_agent.py'),
        FAKE_PLAN: this.machine.path('plan'),
        FAKE_LOG: this.machine.path('agent.log'),
      });
    }
    if (example) this.hub = this.machine.makeExample();
    await prepare?.(this);
    await this.serve(0);
    this.page = await openPage(browser, pageOptions);
    await this.page.goto(this.url);
  }

  async serve(port) {
    this.server = this.machine.start(
      ...(this.hub ? ['--hub', this.hub] : []),
      'board',
      '--no-open',
      '--port',
      String(port),
    );
    const origin = await until('the server', () => this.server.printed.match(/http:\/\/[\d.:]+/)?.[0]);
    const { hubs } = await (await fetch(`${origin}/api/hubs`)).json();
    this.url = hubs.length ? `${origin}/hub/${hubs[0].guid}` : origin;
  }

  async close() {
    await this.page?.context().close();
    await this.machine.close();
  }

  /** What the fake agent does when it is started next. */
  plan(...steps) {
    fs.writeFileSync(this.machine.path('plan'), steps.map((step) => `${JSON.stringify(step)}\n`).join(''));
  }

  /** What the agent was told. */
  agentLog() {
    return fs.existsSync(this.machine.path('agent.log'))
      ? fs.readFileSync(this.machine.path('agent.log'), 'utf8')
      : '';
  }

  read(file) {
    return fs.readFileSync(path.resolve(this.hub, file), 'utf8');
  }

  /** Changes a file as an editor would, at once. */
  edit(file, change) {
    const temporary = this.machine.path('edited');
    fs.writeFileSync(temporary, change(this.read(file)));
    fs.renameSync(temporary, path.resolve(this.hub, file));
  }

  cardFile(key) {
    const name = `${key.toLowerCase()}.md`;
    const found = fs
      .readdirSync(path.join(this.hub, 'cards'), { recursive: true })
      .find((file) => path.basename(file) === name);
    return path.join('cards', found ?? name);
  }

  card(key) {
    return this.read(this.cardFile(key));
  }

  goTo(address) {
    return this.page.evaluate((hash) => (location.hash = hash), address);
  }

  get panel() {
    return this.page.locator('#panel');
  }

  get dialog() {
    return this.page.locator('dialog.dialog').last();
  }

  lane(name) {
    return this.page.getByRole('region', { name, exact: true });
  }

  tile(key) {
    return this.page.locator('.tile', { has: this.page.locator(`#card-${key}`) });
  }

  /** Presses the button of that name in the open dialog, else in `within`. */
  async press(name, within = this.page) {
    const place = (await this.dialog.count()) ? this.dialog : within;
    await place
      .getByRole('button', { name, exact: typeof name === 'string' })
      .last()
      .click();
  }

  choose(name) {
    return this.page.getByRole('menu').getByText(name, { exact: true }).click();
  }

  /** Sends the open dialog, and waits until it has closed. */
  async confirm(name) {
    const id = await this.dialog.getAttribute('id');
    await this.press(name);
    await this.page.locator(`#${id}`).waitFor({ state: 'detached' });
  }

  sees(text, within = this.page) {
    return within.getByText(text).first().waitFor();
  }

  pasteImage(into) {
    return into.evaluate((element, base64) => {
      const clipboardData = new DataTransfer();
      clipboardData.items.add(
        new File([Uint8Array.from(atob(base64), (c) => c.charCodeAt(0))], 'image.png', { type: 'image/png' }),
      );
      element.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
    }, PNG);
  }

  /** With $SCREENSHOTS, a picture for people to look at goes into that folder. */
  async picture(name) {
    if (process.env.SCREENSHOTS)
      await this.page.screenshot({ path: path.join(process.env.SCREENSHOTS, `${name}.png`) });
  }
}

/** A test at a board of its own, which ends with nothing in the browser's console. */
export function journey(name, options, steps) {
  test(name, async () => {
    const board = new Board();
    try {
      await board.open(options);
      await steps(board, board.page);
      assert.deepEqual(
        board.page.complaints.filter((text) => !NO_FAULT_OF_THE_PAGE.test(text)),
        [],
      );
    } catch (error) {
      await board.picture(`failed ${name}`);
      console.error(new Set(board.page?.complaints), board.server?.printed);
      throw error;
    } finally {
      await board.close();
    }
  });
}
