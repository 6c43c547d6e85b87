// Calls every tool of the MCP server as an agent program does: `node client.js PROGRAM`.
import assert from 'node:assert/strict';
import { execFileSync, spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';

import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';

const HUB_FILES = {
  'tarnvel.yml': `project: { id: shop, name: Shop }
sections:
  - { name: backend, title: Backend }
`,
  'cards/backend/_progress.md': '# Backend\n\n## Immediate next step\n\nStart SHOP-2.\n',
  'cards/backend/pay-by-card/shop-2.md': `---
card:
  key: SHOP-2
  story: Pay by card
  task: Call the bank
  issueType: Task
  status: To Do
  estimateHours: 4
---

# [SHOP-2] Call the bank

Use the bank's payment address.
`,
  'docs/payments.md': '# Payments\n\n## Refunds\n\nRefunds go back to the card within a day.\n',
};

// The arguments of each tool, the command behind it unless that would print something else the second time,
// and a text that the answer must hold.
const CALLS = [
  ['resume', { section: 'backend' }, ['resume', 'backend'], 'SHOP-2'],
  ['summary', {}, ['summary'], 'Backend'],
  ['card_context', { key: 'SHOP-2' }, ['card', 'context', 'SHOP-2'], 'SHOP-2'],
  ['card_start', { key: 'SHOP-2' }, null, 'SHOP-2'],
  [
    'card_classify',
    { key: 'SHOP-2', kind: 'feature', user_facing: 'yes' },
    null,
    'SHOP-2 · feature · user-facing',
  ],
  ['build', {}, null, 'page(s) written'],
  ['knowledge_find', { query: 'refunds' }, ['knowledge', '--find', 'refunds'], 'docs/payments.md'],
  ['knowledge_budget', {}, ['knowledge', '--budget'], 'docs/payments.md'],
  ['playbook', { role: 'progress' }, ['playbook', 'progress'], 'progress'],
  ['whoami', {}, ['whoami'], 'Ana'],
];

const program = process.argv[2];
const folder = realpathSync(mkdtempSync(join(tmpdir(), 'tarnvel-mcp-')));
const hub = join(folder, 'shop');
const env = {
  PATH: process.env.PATH,
  HOME: folder,
  TARNVEL_REGISTRY_DIR: join(folder, 'registry'),
  GIT_CONFIG_NOSYSTEM: '1',
};

function makeHub() {
  for (const [name, text] of Object.entries(HUB_FILES)) {
    mkdirSync(dirname(join(hub, name)), { recursive: true });
    writeFileSync(join(hub, name), text);
  }
  const git = (...words) => execFileSync('git', ['-C', hub, ...words], { env, stdio: 'pipe' });
  execFileSync('git', ['init', '-q', '--bare', join(folder, 'origin.git')], { env });
  git('init', '-q', '-b', 'main');
  git('config', 'user.name', 'Ana');
  git('config', 'user.email', 'ana@example.org');
  git('remote', 'add', 'origin', join(folder, 'origin.git'));
  git('add', '-A');
  git('commit', '-q', '-m', 'A hub');
  git('push', '-q', '-u', 'origin', 'main');
}

// Both streams of the command, in order.
function printed(words) {
  const joined = ['-c', 'exec "$0" "$@" 2>&1', program, '--hub', hub, ...words];
  return spawnSync('/bin/sh', joined, { env, encoding: 'utf8' }).stdout;
}

async function callEveryTool() {
  const client = new Client({ name: 'test', version: '1.0.0' });
  // Anything on the reply channel that is no reply ends up here.
  const strays = [];
  client.onerror = (error) => strays.push(error);
  await client.connect(
    new StdioClientTransport({ command: program, args: ['mcp', '--project', 'shop'], cwd: hub, env }),
  );
  try {
    assert.equal(client.getServerVersion().name, 'dovrask');
    const { tools } = await client.listTools();
    assert.deepEqual(
      tools.map((tool) => tool.name),
      CALLS.map(([tool]) => tool),
    );
    for (const [tool, args, command, expected] of CALLS) {
      const result = await client.callTool({ name: tool, arguments: args });
      const text = result.content[0].text;
      assert.ok(!result.isError && text.includes(expected), `${tool}: ${text}`);
      if (command) assert.equal(text, printed(command), `${tool} and its command differ`);
    }
    await assert.rejects(client.callTool({ name: 'nope', arguments: {} }), /unknown tool 'nope'/);
    await client.ping();
    assert.deepEqual(strays, []);
  } finally {
    await client.close();
  }
}

try {
  makeHub();
  await callEveryTool();
} finally {
  rmSync(folder, { recursive: true, force: true });
}
