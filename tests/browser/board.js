// A manager at the board: the real server on the example hub, the fake agent, and a page.
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { after, test } from 'node:test';
import { Machine, SOURCES, barriers, launchBrowser, openPage, until } from './support.js';

const browser = await launchBrowser();
after(() => browser.close());

/** The browser itself notes every refusal of the server, and every try while it is away. */
const NO_FAULT_OF_THE_PAGE =
  /Failed to load resource: (the server responded with a status of 4(00|09|13)|net::ERR_CONNECTION|net::ERR_EMPTY)/;

export const REFUSAL = 'Another program has been writing to this hub for 30 seconds — try again';

/** One red pixel. */
export const PNG =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP4z8DwHwAFAAH/VscvDQAAAABJRU5ErkJggg==';

const COLOUR_RULES = ['color-contrast', 'link-in-text-block'];
const TELEPHONE = { width: 390, height: 800 };

/** The page, and what is to be read from top to bottom. Lanes and tables may scroll by themselves. */
const tooWide = (page) =>
  page
    .locator('html, body, .bar, .rail, .scroller, dialog, dialog .stack, .questions')
    .evaluateAll((all) =>
      all
        .filter((element) => element.scrollWidth > element.clientWidth)
        .map((element) => `too wide: ${element.tagName} ${element.className}`),
    );

export class Board {
  machine = new Machine();
  /** What `inspect` has found. */
  flaws = [];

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
    this.page = await openPage(browser, { reducedMotion: 'reduce', ...pageOptions });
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
    // What is still under way would fail a test that has passed.
    await this.page?.unrouteAll({ behavior: 'ignoreErrors' });
    await this.page?.context().close();
    await this.machine.close();
  }

  /** What the fake agent does when it is started next. */
  plan(...steps) {
    fs.writeFileSync(this.machine.path('plan'), steps.map((step) => `${JSON.stringify(step)}\n`).join(''));
  }

  /** The step in which the agent fills the gaps of a release's draft. */
  fillsDraft(key, words) {
    const draft = path.join(this.hub, `cards/communications/${key.toLowerCase()}.md`);
    return { run: `sed -z -i -E 's/<[^!<>][^<>]*>/${words}/g' '${draft}'` };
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

  /** Presses a key until it has been taken: a card takes none in its first half second. */
  pressUntil(key, what, condition) {
    return until(what, async () => {
      await this.page.keyboard.press(key);
      return condition();
    });
  }

  /** Accepts the open card: the page takes no decision about one that was opened only a moment ago. */
  async accept(key) {
    const card = this.page.getByRole('complementary', { name: new RegExp(`^Card ${key}$`, 'i') });
    await card.getByRole('button', { name: /^Accept/ }).waitFor();
    await until(`${key} to be accepted`, async () => {
      await card
        .getByRole('button', { name: /^Accept/ })
        .dispatchEvent('click', {}, { timeout: 500 })
        .catch(() => {});
      return !(await card.count());
    });
  }

  sees(text, within = this.page) {
    return within.getByText(text).first().waitFor();
  }

  /** `beside` is type → text. False when the page has taken the paste over. */
  pasteImage(into, beside = {}) {
    return into.evaluate(
      (element, [base64, texts]) => {
        const clipboardData = new DataTransfer();
        for (const [type, text] of Object.entries(texts)) clipboardData.setData(type, text);
        clipboardData.items.add(
          new File([Uint8Array.from(atob(base64), (c) => c.charCodeAt(0))], 'image.png', {
            type: 'image/png',
          }),
        );
        return element.dispatchEvent(
          new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }),
        );
      },
      [PNG, beside],
    );
  }

  /** With $SCREENSHOTS, a picture for people to look at goes into that folder. */
  async picture(name) {
    if (process.env.SCREENSHOTS)
      await this.page.screenshot({ path: path.join(process.env.SCREENSHOTS, `${name}.png`) });
  }

  /** What is on the screen has no barriers, in dark and in light, and fits a telephone; `rules` are those for the light. */
  async inspect(name, rules) {
    // Another program with the same page has nothing new to show.
    if (process.env.PAGES_INSPECTED) return;
    const { page } = this;
    const check = async (look, flawsOf) => {
      await this.picture(`${name} - ${look}`);
      this.flaws.push(...(await flawsOf(page)).map((flaw) => `${name}, ${look}: ${flaw}`));
    };
    await until('all to be loaded', async () => !(await page.locator('.loading').count()));
    // In the dark only the colours are others.
    for (const [colorScheme, tried] of [
      ['dark', COLOUR_RULES],
      ['light', rules],
    ]) {
      await page.emulateMedia({ colorScheme });
      await check(colorScheme, (shown) => barriers(shown, tried));
    }
    const size = page.viewportSize();
    await page.setViewportSize(TELEPHONE);
    await check('narrow', tooWide);
    await page.setViewportSize(size);
  }

  /** Inspects `sights`: a name, an address, a text that shows when it is drawn, and buttons that open a menu. */
  async tour(state, sights) {
    for (const [name, address, text, ...buttons] of sights) {
      await this.goTo(address);
      for (const button of buttons) await this.press(button);
      await this.sees(text);
      await this.inspect(`${name} ${state}`);
      if (buttons.length) await this.page.keyboard.press('Escape');
    }
  }

  /** While `steps` run, the server seems to refuse the requests of that method whose address `matches`. */
  async refusing(method, matches, steps) {
    const refuse = (route) =>
      route.request().method() === method
        ? route.fulfill({ status: 400, json: { ok: false, error: REFUSAL } })
        : route.fallback();
    await this.page.route(matches, refuse);
    await steps();
    await this.page.unroute(matches, refuse);
  }

  /** Keeps back what the page posts to an address that `matches`, until the function that this gives is called. */
  async holdBack(matches) {
    let letGo;
    const free = new Promise((resolve) => (letGo = resolve));
    await this.page.route(matches, async (route) => {
      if (route.request().method() === 'POST') await free;
      return route.fallback();
    });
    return letGo;
  }

  /** Presses a button, whose change meets the server's own `refusal`, else one that is made up. */
  async refused(name, button, place, refusal) {
    const send = async () => {
      await button.click();
      await this.sees(refusal ?? REFUSAL, place.getByRole('alert'));
    };
    await (refusal ? send() : this.refusing('POST', '**', send));
    // All else has been inspected without the refusal.
    await this.inspect(`${name} refusing`, [...COLOUR_RULES, 'aria-valid-attr-value', 'label']);
  }

  /** The open dialog says why it is refused, and keeps what was `typed` (label → text). It is cancelled. */
  async tryDialog(name, typed = {}, refusal) {
    const { dialog } = this;
    await dialog.waitFor();
    await this.inspect(`dialog ${name} opened`);
    const fields = Object.entries(typed).map(([label, text]) => [dialog.getByLabel(label).first(), text]);
    for (const [input, text] of fields) await input.fill(text);
    await this.refused(`dialog ${name}`, dialog.locator('[type=submit]'), dialog, refusal);
    for (const [input, text] of fields) assert.equal(await input.inputValue(), text, name);
    await this.confirm('Cancel');
  }
}

/**
 * Tries `dialogs`, each of which is a name, an address, the steps from there (names of buttons and of menu
 * entries, or functions), and what `tryDialog` takes.
 */
export async function tryDialogs(board, dialogs) {
  for (const [name, address, steps, typed, refusal] of dialogs) {
    await board.goTo(address);
    for (const step of steps) {
      if (typeof step === 'function') await step(board);
      else await ((await board.page.getByRole('menu').count()) ? board.choose(step) : board.press(step));
    }
    await board.tryDialog(name, typed, refusal);
  }
}

/** A test at a board of its own, which ends with no flaw seen and nothing in the browser's console. */
export function journey(name, options, steps) {
  test(name, async () => {
    const board = new Board();
    try {
      await board.open(options);
      await steps(board, board.page);
      assert.deepEqual(board.flaws, []);
      assert.deepEqual(
        board.page.complaints.filter((text) => !NO_FAULT_OF_THE_PAGE.test(text)),
        [],
      );
    } catch (error) {
      await board.picture(`failed ${name}`);
      console.error(board.page?.url(), new Set(board.page?.complaints), board.server?.printed);
      throw error;
    } finally {
      await board.close();
    }
  });
}
