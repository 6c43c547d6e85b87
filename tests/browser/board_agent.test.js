// An agent at work: it fails, is tried again, and talks in the chat.
import assert from 'node:assert/strict';
import { journey } from './board.js';
import { until } from './support.js';

journey('a failed job says why, and is tried again with the same words', {}, async (board, page) => {
  board.plan({ say: 'Starting on it.' }, { exit: 3 });
  await board.goTo('view=agent');
  await page.getByLabel('Request to the agent').fill('Tidy the drawer.\nThe left one.');
  await board.press('Start');
  await board.sees('The agent ended without an answer (exit 3)');
  await board.sees('“Tidy the drawer.”');
  await board.inspect('failed job');
  board.plan({ run: 'true' }, { say: 'The drawer is tidy.' });
  await board.press(/^Try again/);
  await board.sees('The drawer is tidy.');
  await page.getByText('What it did last').click();
  await board.sees('Runs a command');
  await board.inspect('ended job');
  assert.equal(board.agentLog().split('The left one.').length, 3);
});

journey('what only this computer has is told quietly, and the agent shares it', {}, async (board, page) => {
  const commands = ['git -C /home/ana/hub add --all .', 'git -C /home/ana/hub push'];
  let unshared = {
    changes: 4,
    commits: 3,
    commands,
    notes: ['This pushes commits with files outside the hub'],
  };
  await page.route('**/board', async (route) => {
    const reply = await route.fetch();
    return route.fulfill({ json: { ...(await reply.json()), unshared } });
  });
  await board.press('7 changes are only on this computer');
  await board.sees('git -C /home/ana/hub push', board.dialog);
  await board.sees('files outside the hub', board.dialog);
  await board.inspect('unshared');
  board.plan({ say: 'All is shared.' });
  await board.press('Let the agent share them');
  await board.sees('All is shared.', page.getByRole('main'));
  assert.match(board.agentLog(), /commit what belongs together/);
  assert.ok(board.agentLog().includes(commands[1]), 'the agent may start in another folder');

  const refusal = 'Nothing can be shared yet: fatal: detected dubious ownership in repository';
  unshared = { changes: 0, commits: 0, commands: [], notes: [refusal] };
  await page.reload();
  await board.press('Nothing can be shared');
  await board.sees(refusal, board.dialog);
  await board.inspect('git does not work');
});

journey('the chat is steered and stopped', {}, async (board, page) => {
  const chat = page.getByRole('complementary', { name: 'Chat' });
  const say = async (text) => {
    await page.locator('#chat-message').fill(text);
    await page.keyboard.press('Enter');
  };
  board.plan({ say: 'Two cards are **late**.' }, { sleep: 600 });
  await board.press('Chat');
  await say('What is late?');
  await board.sees('Two cards are late.', chat);
  await say('Only the desk, please');
  await board.sees('Remark by ines', chat);
  await board.inspect('chat');
  await until('the remark', () => board.agentLog().includes('Only the desk, please'));
  await board.press('Stop');
  await board.sees('stopped', chat);

  board.plan({ say: 'Nothing else.' });
  await chat.getByRole('button', { name: 'Send', exact: true }).waitFor();
  await say('And now?');
  await board.sees('Nothing else.', chat);
  assert.equal(await chat.getByText('What is late?').count(), 1);
  await board.press('Start afresh');
  await board.confirm('Start afresh');
  await board.sees('Ask anything about this project');
});
