// Talking to the app behind the page: its state, its log, and the commands that change it.

const TOKEN = '{{TOKEN}}';
const PORT = '{{PORT}}';
const STATE_MS = 1500;
const WINDOW_ID = Math.random().toString(36).slice(2) + Date.now().toString(36);

let state = null;
/** Name → its newest lines. */
let log = {};
/** Why there is nothing to show, as a headline. */
let absence = null;
let ended = false;
let connecting = new URLSearchParams(location.search).has('connect');

/** Grows with each reply to a command; a poll that began earlier would bring an older state. */
let replies = 0;
const underWay = new Set();
const errand = (command, body) => `${command} ${JSON.stringify(body)}`;

async function get(path) {
  const response = await fetch(path, { headers: { 'X-Tarnvel-Window': WINDOW_ID } });
  return response.json();
}

/** The state is all that a drawing needs, and `follow` brings it. */
const withResources = (drawing) => drawing();

const sayGoodbye = () => navigator.sendBeacon('/api/bye', WINDOW_ID);

function end(why) {
  ended = true;
  absence = why;
  overlays.length = 0;
  redraw();
  sayGoodbye();
  // Browsers let a page close only a window that has shown nothing else.
  if (history.length === 1) window.close();
}

function accept(fresh) {
  if (ended) return;
  // An app that was started anew has another token.
  if (state && fresh.app.pid !== state.app.pid) {
    location.reload();
    return;
  }
  state = fresh;
  absence = null;
  redraw();
  if (!state.app.closing) return;
  end(
    state.app.replaced
      ? { tone: '', picture: 'outside', title: 'Opened in a new window', text: 'You can close this one.' }
      : { tone: '', picture: 'stop', title: 'The runner has quit', text: 'You can close this window.' },
  );
}

/** Runs a command; gives what the app says about it. A refusal is thrown in the app's words. */
async function send(command, body = {}) {
  let reply;
  try {
    const headers = { 'X-Tarnvel-Token': TOKEN, 'Content-Type': 'application/json' };
    const response = await fetch(`/api/${command}`, { method: 'POST', headers, body: JSON.stringify(body) });
    reply = await response.json();
  } catch {
    throw new Refusal('That did not work. The log under Activity may tell why.');
  }
  replies += 1;
  if (reply.state) accept(reply.state);
  const { out = '', detail = '' } = reply;
  const words = [out, !out.includes(detail) && detail].filter(Boolean).map(sentence).join('\n');
  if (!reply.ok) throw new Refusal(words || 'That did not work.', reply);
  return { how: reply.how, words: words || (DONE[command] ?? '') };
}

/** Sends a command and shows the app's words, unless the app has gone with it. */
async function tell(command, body) {
  const { words } = await send(command, body);
  if (words && !ended) toast(words);
}

async function act(command, body) {
  const name = errand(command, body);
  if (underWay.has(name)) return;
  underWay.add(name);
  try {
    await tell(command, body);
  } finally {
    underWay.delete(name);
  }
}

/** Sends a command; one that cannot be taken back asks first. */
function order(command, body) {
  const { field: asked, ...question } = QUESTIONS[command]?.(body) || {};
  if (!question.title) return act(command, body);
  return openDialog({
    ...question,
    danger: !asked,
    fields: asked && ((form) => field(form, ...asked)),
    work: (values) => tell(command, { ...body, ...values }),
  });
}

/** The app opens no window while it knows of one, so this page takes its leave first. */
async function moveToOwnWindow() {
  ended = true;
  await fetch('/api/bye', { method: 'POST', body: WINDOW_ID });
  const { how = 'none' } = await send('window').catch(() => ({}));
  if (!['none', 'already open'].includes(how)) {
    return end({
      tone: '',
      picture: 'outside',
      title: 'Moved to its own window',
      text: 'You can close this one.',
    });
  }
  ended = false;
  return toast('No window could be opened.', { tone: 'danger' });
}

async function readLog() {
  log = await get('/api/log?n=200');
  redraw();
}

/** An app that still hands out its log is there, and has noted what keeps it from telling its state. */
async function explainSilence() {
  const warning = (title, text) => ({ tone: 'danger', picture: 'warning', title, text });
  try {
    await readLog();
    const noted = log.supervisor.findLast((line) => line.includes('⚠')) ?? '';
    return warning('The runner cannot read its files', sentence(noted.replace(/^.*?failed: /, '')));
  } catch {
    return warning('The runner app does not answer', [
      'Start it with ',
      h('code', 'dovrask runner app'),
      '. This page comes back by itself.',
    ]);
  }
}

async function pollState() {
  const before = replies;
  try {
    const fresh = await get('/api/state');
    const first = !state;
    if (replies === before) accept(fresh);
    if (fresh.app.show_connect || (first && connecting)) openConnectForm();
    if (address.view === 'activity' && !ended) await readLog();
  } catch {
    const why = await explainSilence();
    if (!ended) absence = why;
    redraw();
  }
}
