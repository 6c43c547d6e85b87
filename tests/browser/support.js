// What every journey needs: a machine of its own, the built program, and a page in Chromium.
import assert from 'node:assert/strict';
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import fs from 'node:fs';
import { createRequire } from 'node:module';
import net from 'node:net';
import os from 'node:os';
import path from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';

export const SOURCES = path.resolve(fileURLToPath(import.meta.url), '../../..');
export const PROGRAM = process.env.TARNVEL_PROGRAM ?? path.join(process.env.TARNVEL_BUILD, 'bin/dovrask');
/** Only a failing test waits this long. */
const PATIENCE_MS = Number(process.env.PATIENCE_MS ?? 120_000);

const require = createRequire(path.join(process.env.TARNVEL_BUILD, 'tests/browser/package.json'));

/** Waits until `condition` gives something true, and returns that. */
export async function until(what, condition) {
  for (const end = Date.now() + PATIENCE_MS; Date.now() < end; await pause(50)) {
    const result = await condition();
    if (result) return result;
  }
  assert.fail(`waited in vain for ${what}`);
}

/** A port that nobody listens on. */
export async function freePort() {
  const server = net.createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address();
  await new Promise((closed) => server.close(closed));
  return port;
}
let example = '';

/** A folder with a home and a hub registry of its own, and no agent program unless `env` names one. */
export class Machine {
  #children = new Set();

  constructor(env = {}) {
    this.folder = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'tarnvel-browser-')));
    fs.mkdirSync(this.path('home'));
    this.env = {
      PATH: process.env.PATH,
      LANG: 'C.UTF-8',
      HOME: this.path('home'),
      GIT_CONFIG_NOSYSTEM: '1',
      TARNVEL_REGISTRY_DIR: this.path('registry'),
      TARNVEL_ACTOR: 'ines',
      TARNVEL_CLAUDE: this.path('no-agent'),
      TARNVEL_CODEXCLI: this.path('no-agent'),
      ...env,
    };
  }

  path(...names) {
    return path.join(this.folder, ...names);
  }

  /** Runs the program to its end; what it printed. */
  run(...words) {
    return execFileSync(PROGRAM, words, { env: this.env, cwd: this.folder, encoding: 'utf8' });
  }

  /** A copy of the example, which is made once; the folder of its hub. */
  makeExample() {
    if (!example) {
      example = fs.mkdtempSync(path.join(os.tmpdir(), 'tarnvel-example-'));
      process.on('exit', () => fs.rmSync(example, { recursive: true, force: true }));
      const env = { ...this.env, TARNVEL_REGISTRY_DIR: path.join(example, 'registry') };
      execFileSync(path.join(SOURCES, 'tools/example/make'), [PROGRAM, path.join(example, 'made')], { env });
    }
    fs.cpSync(path.join(example, 'made'), this.path('example'), {
      recursive: true,
      preserveTimestamps: true,
    });
    return this.path('example/hub');
  }

  /** Starts the program; `printed` grows with its output, `stop()` is Ctrl-C. */
  start(...words) {
    const child = spawn(PROGRAM, words, {
      env: this.env,
      cwd: this.folder,
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    const ended = once(child, 'exit');
    const running = { pid: child.pid, printed: '', ended, stop: () => (child.kill('SIGINT'), ended) };
    for (const stream of [child.stdout, child.stderr]) stream.on('data', (text) => (running.printed += text));
    this.#children.add(running);
    return running;
  }

  /** Stops what was started and deletes the folder. */
  async close() {
    await Promise.all([...this.#children].map((child) => child.stop()));
    // An agent that was asked for its version may still write its log; `rmSync` would not look again.
    await fs.promises.rm(this.folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

export function launchBrowser() {
  const executablePath =
    process.env.CHROMIUM ?? execFileSync('which', ['chromium-headless-shell'], { encoding: 'utf8' }).trim();
  return require('playwright-core').chromium.launch({
    executablePath,
    args: ['--disable-gpu', '--disable-quic'],
  });
}

/**
 * A page in a window of its own. `page.complaints` collects errors and warnings of the console, and requests
 * to other machines: a journey ends by finding it empty.
 */
export async function openPage(browser, options = {}) {
  const context = await browser.newContext({ viewport: { width: 1360, height: 860 }, ...options });
  context.setDefaultTimeout(PATIENCE_MS);
  const page = await context.newPage();
  page.complaints = [];
  page.on('pageerror', (error) => page.complaints.push(error.stack));
  page.on('console', (message) => {
    if (['error', 'warning'].includes(message.type())) page.complaints.push(message.text());
  });
  await context.route(
    (url) => url.protocol.startsWith('http') && !['127.0.0.1', 'localhost'].includes(url.hostname),
    (route) => (page.complaints.push(`left the machine: ${route.request().url()}`), route.abort()),
  );
  return page;
}

/** The serious and critical findings of axe-core, a line each; of all its rules, or of those in `runOnly`. */
export async function barriers(page, runOnly) {
  if (!(await page.evaluate(() => 'axe' in window))) await page.evaluate(require('axe-core').source);
  const { violations } = await page.evaluate(
    (rules) => axe.run({ resultTypes: ['violations'], preload: false, ...(rules && { runOnly: rules }) }),
    runOnly,
  );
  return violations
    .filter(({ impact }) => ['serious', 'critical'].includes(impact))
    .flatMap(({ id, nodes }) => nodes.map((node) => `${id}: ${node.target} ${node.failureSummary}`));
}
