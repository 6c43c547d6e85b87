// What the runner's state means, in a person's words.

const KINDS_OF_WORK = {
  implement: 'Work on cards',
  intake: 'Look into new requests',
  discovery: 'Draw up plans',
  scopecheck: 'Check changes of scope',
  communicate: 'Write release notes',
  knowledge: 'Keep the documentation',
  chat: 'Answer in the chat',
  hostlist: 'List repositories',
  hostkey: 'Add keys to repositories',
};

const ACCOUNT_STATES = {
  idle: { label: 'Ready', tone: 'success' },
  busy: { label: 'Working', tone: 'accent' },
  updating: { label: 'Updating', tone: 'accent' },
  retrying: { label: 'Trying again', tone: 'warning' },
  paused: { label: 'Paused', tone: 'warning' },
  starting: { label: 'Starting' },
  stopped: { label: 'Not running' },
  'needs-repair': {
    label: 'Disconnected',
    tone: 'danger',
    advice: 'This account no longer knows this computer. It needs a new pairing code.',
    remedy: (account) => commandButton('Connect again', 'repair', { key: account.key }, { kind: 'primary' }),
  },
  'needs-update': {
    label: 'Needs an update',
    tone: 'warning',
    advice: 'This account takes only newer versions of the runner.',
    remedy: () => commandButton('Update now', 'update', {}, { kind: 'primary' }),
  },
  'needs-agent-update': {
    label: 'Needs an agent',
    tone: 'warning',
    advice: 'Jobs wait until Claude Code or Codex is installed on this computer.',
  },
};

const INSTALLATIONS = {
  archive: 'updates itself',
  system: 'installed as a system package',
  source: 'built from its sources',
};
const TRAYS = { win32: 'in the notification area', cocoa: 'in the menu bar', pystray: 'in the panel' };
const CRASH_AMBER = 5;

/** What is asked before a command is sent; `field` is [name, label, options] of a text that goes with it. */
const QUESTIONS = {
  stop: () => ({
    title: 'Stop the runner?',
    text: 'Jobs under way are ended, and no new ones are taken until you start it again. Pause lets them finish.',
    submit: 'Stop',
  }),
  restart: () =>
    jobsUnderWay() > 0 && {
      title: 'Restart the runner?',
      text: 'Jobs under way are ended.',
      submit: 'Restart',
    },
  quit: () => ({
    title: 'Quit the runner?',
    text: 'Jobs under way are ended, and this computer takes no new ones until the runner is started again.',
    submit: 'Quit',
  }),
  remove: ({ key }) => ({
    title: `Remove ${nameOf(accountWith(key))}?`,
    text: 'This computer takes no more jobs for it. To add it again you need a new pairing code.',
    submit: 'Remove',
  }),
  'kill-job': () => ({
    title: 'Stop this job?',
    text: 'The agent is ended where it is.',
    submit: 'Stop the job',
  }),
  repair: ({ key }) => ({
    title: `Connect ${nameOf(accountWith(key))} again`,
    text: `Get a new pairing code at ${hostOf(accountWith(key))}.`,
    field: ['code', 'Pairing code', { required: true }],
    submit: 'Connect',
  }),
  report: () => ({
    title: 'Report a problem',
    text: 'Each account gets your words, the state of its runner and the last 200 lines of its log.',
    field: ['reason', 'What went wrong?'],
    submit: 'Send',
  }),
};

/** For commands whose reply has no words and whose effect cannot be seen. */
const DONE = {
  allow: 'Saved.',
  recheck: 'The agents were checked.',
  'kill-job': 'The job was asked to stop.',
};

const hostOf = (account) => account.cloud.replace(/^https?:\/\//, '');
const nameOf = (account) => account.company || account.org || hostOf(account) || account.key;
const accountWith = (key) => state.orgs.find((account) => account.key === key);
/** A runner that cannot reach its account waits as an idle one does. */
const conditionOf = (account) =>
  account.state === 'idle' && account.last_error ? 'retrying' : account.state;
const jobsUnderWay = () => state.orgs.filter((account) => account.state === 'busy').length;

/** The engine's texts are made for a terminal: they begin with a mark or a small letter. */
const sentence = (text) =>
  text
    .trim()
    .replace(/^[✔✘·⚠⬆] /gmu, '')
    .replace(/^[a-z](?=[a-z-]* )/, (letter) => letter.toUpperCase());

const dateOf = (time) => new Date(time).toLocaleDateString('en-GB', { dateStyle: 'medium' });

function ago(time) {
  const minutes = Math.floor((Date.now() - new Date(time)) / 60_000);
  if (Number.isNaN(minutes)) return '';
  if (minutes < 1) return 'just now';
  if (minutes < 60) return `${counted(minutes, 'minute')} ago`;
  return minutes < 24 * 60 ? `${counted(Math.floor(minutes / 60), 'hour')} ago` : `on ${dateOf(time)}`;
}

const dated = (words, time, form = ago) => time && `${words} ${form(time)}`;

/** The headline: { tone, picture, title, text }. */
function judge({ app, orgs, allow }) {
  const within = (...states) => orgs.filter((account) => states.includes(conditionOf(account)));
  const say = (tone, picture, title, text) => ({ tone, picture, title, text });
  const needy = orgs.filter((account) => ACCOUNT_STATES[account.state]?.advice);
  const troubled = within('retrying');
  const names = (accounts) => accounts.map(nameOf).join(', ');

  if (!app.running) return say('', 'stop', 'Stopped', 'This computer takes no jobs.');
  if (app.paused) {
    const text =
      jobsUnderWay() > 0 ? 'Jobs under way finish; no new ones are taken.' : 'No new jobs are taken.';
    return say('warning', 'pause', 'Paused', text);
  }
  if (!orgs.length)
    return say('accent', 'plus', 'Connect this computer', 'It can then do the agent jobs of your projects.');
  if (app.crashes >= CRASH_AMBER) {
    const title = `The runner has crashed ${counted(app.crashes, 'time')}`;
    return say(
      'warning',
      'warning',
      title,
      'It is started again each time. The log under Activity tells why.',
    );
  }
  if (needy.length)
    return say(
      'warning',
      'warning',
      'Needs your attention',
      `Jobs of ${names(needy)} are waiting. See below.`,
    );
  if (within('updating').length)
    return say('accent', 'busy', 'Updating', 'The runner goes on by itself in a moment.');
  if (jobsUnderWay())
    return say(
      'accent',
      'busy',
      `Working on ${counted(jobsUnderWay(), 'job')}`,
      `For ${names(within('busy'))}.`,
    );
  if (troubled.length)
    return say(
      'warning',
      'warning',
      'Something is in the way',
      `The runner keeps trying for ${names(troubled)}.`,
    );
  if (within('stopped', 'starting').length)
    return say('', 'busy', 'Starting', app.crashes > 0 ? sentence(app.last_error) : 'This takes a moment.');
  if (!allow.hubs.length || !allow.types.length)
    return say(
      'warning',
      'warning',
      'Nothing is accepted',
      'Choose projects and kinds of work under Settings.',
    );
  return say('success', 'check', 'All is well', 'This computer is ready for jobs.');
}
