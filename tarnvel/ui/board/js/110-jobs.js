// Work that runs in the background: starting it, watching it, and saying in people's words what it does.

const JOB_PATHS = {
  agent: (job) => route`jobs/${job.id}`,
  knowledge: () => 'knowledge',
  discover: () => 'discover',
  addcards: (job) => route`addcards/${job.id}`,
  intake: (job) => route`intake/${job.id}`,
  scope: (job) => route`scope/${job.key}`,
  breakdown: (job) => route`breakdown/${job.id}`,
  release: (job) => route`breakdown/${job.id}`,
};
/** With "%" for the card, the story or the release that the work is about. */
const JOB_NAMES = {
  agent: 'Work on %',
  knowledge: 'The knowledge base',
  discover: 'A plan for the project',
  addcards: 'New cards',
  intake: 'Reading back %',
  scope: 'Checking the plan of %',
  breakdown: 'Planning %',
  release: 'Writing %',
};

/** What it means when a job was answered without an agent at work. */
const FALLBACKS = {
  inbox: 'No agent here: your words wait for the next agent session.',
  none: 'No agent here: it is left for the next agent session.',
  seed: 'No agent here: made from your own words alone.',
  degraded: 'No agent here: a plain summary was made instead.',
};

const isRunning = (job) => job?.status === 'running';
const pollOfJob = (job) => (isRunning(job) ? POLL_MS.live : POLL_MS.seldom);

/** What a job is about: its card, else the person's own words. */
function jobTitle({ table, key, name }) {
  if (table === 'agent' && !key) return name ? `“${name}”` : 'Your request';
  if (table === 'addcards' && name) return `New cards for “${name}”`;
  return JOB_NAMES[table].replace('%', key);
}

const JOBS_POLL = {
  every: (last) => (last?.jobs.some(isRunning) ? POLL_MS.live : POLL_MS.usual),
  background: true,
};
/** For an answer that has a job's status. */
const WHILE_RUNNING = { every: (job) => (isRunning(job) ? POLL_MS.live : POLL_MS.usual) };

/** Newest first. */
function hubJobs() {
  const { data } = served('jobs', JOBS_POLL);
  return derived('jobs', [data], () => data?.jobs.toSorted((a, b) => b.started - a.started) ?? []);
}

/** The job's own answer, with its lines; empty until that has come. */
function jobDetail(job) {
  const { data } = served(JOB_PATHS[job.table](job), { every: pollOfJob(job), background: isRunning(job) });
  return (job.table === 'scope' ? data?.job : data) ?? {};
}

const latestJob = (table, key) =>
  hubJobs().find((job) => job.table === table && (!key || sameName(job.key, key)));
/** The work that goes on about the card, the story or the epic of that key. */
const workOn = (key) => hubJobs().find((job) => isRunning(job) && job.key && sameName(job.key, key));
const jobTime = (job) => durationText((job.ended ?? secondsNow()) - job.started);
const showJob = (job) => go({ view: 'agent', job: job.id, card: '', ask: '' });

/** An agent's tool → what a person would say. */
const TOOL_WORDS = {
  Read: 'Reads the code',
  Glob: 'Reads the code',
  Grep: 'Reads the code',
  Write: 'Writes a file',
  Edit: 'Changes a file',
  NotebookEdit: 'Changes a file',
  Bash: 'Runs a command',
  WebFetch: 'Looks something up',
  WebSearch: 'Looks something up',
  Task: 'Has a helper look into it',
  TodoWrite: 'Plans its next steps',
};
const toolWords = (tool) =>
  TOOL_WORDS[tool] ?? (tool.startsWith('mcp__') ? 'Works on the board' : 'Takes a step');

/** A line of a job or of the chat, as a person would say it. */
const lineWords = (line, tool) => (tool ? toolWords(tool) : capital(withoutEmoji(line)));

/** What a running job does at this moment. */
const liveLine = ({ live, tool }) => (live ? lineWords(live, tool) : 'At work…');

/** What a running job waits for. */
const questionOf = (job) =>
  openQuestions().find(({ path, expired }) => !expired && path === JOB_PATHS[job.table](job));

/** What goes on about a card, in one line for its tile and its panel. */
function workMark(job) {
  const asks = questionOf(job);
  return h(
    'span.work-mark',
    icon(asks ? 'question' : 'busy'),
    h('span.live', asks ? 'The agent asks you' : liveLine(job)),
    h('span.clock', jobTime(job)),
  );
}

/** The views that show what a job without a card has made. */
const OUTCOME_VIEWS = {
  discover: { view: 'plan' },
  addcards: { view: '', layout: 'list' },
  knowledge: { view: 'knowledge' },
};

/** Leads to what an ended job has made, or to its report; null where that is seen already. */
function outcomeAction(job) {
  const made = job.status !== 'failed';
  if (made && cardOf(job.key)) return isOpenCard(job) ? null : openCardAction(job.key);
  const place = made && OUTCOME_VIEWS[job.table];
  if (place?.view && place.view === address.view) return null;
  return { label: 'Show', run: () => (place ? go({ tab: '', card: '', ...place }) : showJob(job)) };
}

/** Job → its status when the list was last looked at; null before that. */
let knownJobs = null;

/** Tells once of each job that has ended, and fetches what it has made. */
function noticeEndedJobs() {
  const jobs = hubJobs();
  if (!served('jobs', JOBS_POLL).data) return;
  const before = knownJobs;
  const nameOf = (job) => `${job.table} ${job.id} ${job.started}`;
  knownJobs = new Map(jobs.map((job) => [nameOf(job), job.status]));
  for (const job of jobs) {
    if (!before || isRunning(job) || before.get(nameOf(job)) === job.status) continue;
    afterDrawing.push(refresh);
    const failed = job.status === 'failed';
    // What was done at once, without an agent, has been told by whoever started it.
    if (!failed && !before.has(nameOf(job))) continue;
    toast(`${jobTitle(job)}: ${failed ? 'it failed' : 'done'}`, {
      tone: failed ? 'danger' : 'success',
      action: outcomeAction(job),
      arrived: true,
    });
  }
}

/** Id → how the job was started, for another try with the same words. */
const begunJobs = new Map();

/** What is not begun at all without an agent. The server says so to developers. */
const NEEDS_AGENT = /^breakdown$|\/write$/;

/** Starts a job with the person's choice of agent. Unless `quiet`, a toast says when there is none to do it. */
async function startJob(path, body, { quiet } = {}) {
  const reply = await post(path, { ...chosenAgent(), ...body }).catch((error) => {
    if (error.status === 409 && NEEDS_AGENT.test(path) && foundAgents()?.length === 0)
      error.message = 'This needs an agent, and there is none on this computer yet.';
    throw error;
  });
  begunJobs.set(reply.job, [path, body]);
  if (FALLBACKS[reply.mode] && !quiet) toast(FALLBACKS[reply.mode], { tone: 'accent' });
  return reply;
}

const cardTask = (key) => `Run the implement-ai-card playbook for ${key}`;
/** What has the agent work on a card. `words` are what the person wants it to know, and may be empty. */
const cardRequest = (key, words) => ({
  message: [cardTask(key), words.trim()].filter(Boolean).join('\n\n'),
  key,
  words: words.trim(),
});

const EFFORT_NAMES = { xhigh: 'Very high', max: 'Maximum' };

const agentPrograms = () => served('engines', { every: POLL_MS.seldom }).data;
/** Those that are on this computer; null until they are known. */
const foundAgents = () => agentPrograms()?.engines.filter((engine) => engine.found);

/** Which agent is to do the work, and how hard it thinks: [name, label, options] of the two; null without an agent. */
function agentChoices() {
  const engines = foundAgents() ?? [];
  if (agentPrograms() && !engines.length) return null;
  const models = engines.flatMap(({ id, label, models: names }) => [
    [id, label],
    ...names.map((model) => [`${id}:${model}`, `${label} · ${model}`]),
  ]);
  const efforts = (agentPrograms()?.efforts ?? []).map((effort) => [
    effort,
    `${EFFORT_NAMES[effort] ?? capital(effort)} effort`,
  ]);
  // One choice holds everywhere.
  const choice = (name, label, options) => [
    name,
    label,
    { options, changed: (value) => prefer(name, value) },
  ];
  return [
    choice('model', 'Agent', [['', 'Default agent'], ...models]),
    choice('effort', 'Effort', [['', 'Usual effort'], ...efforts]),
  ];
}

const chosenAgent = () => ({ model: preference('model'), effort: preference('effort') });

function getAgentDialog() {
  openDialog({
    title: 'Get an agent',
    text: 'An agent is a program on this computer that reads, plans and writes for you. The board works with Claude Code and Codex.',
    fields: () =>
      loaded(served('integration', { every: POLL_MS.usual }), ({ installHint }) => [
        h('p', markdownLine(installHint)),
        h(
          'p.faint',
          'This page notices by itself when one is there. Without one your words are kept, and wait for it.',
        ),
      ]),
  });
}

/** Whether there is an agent to do it, said before a form is filled in, with the way to get one. */
function agentNotice() {
  const engines = foundAgents();
  if (!engines) return null;
  const [agent] = engines;
  return h(
    'span.agent-notice.faint',
    agent
      ? [icon('check'), `${agent.label} is ready`]
      : [icon('info'), 'No agent on this computer yet', button('Get one', getAgentDialog, { kind: 'quiet' })],
  );
}

/** The choice of agent beside a button. */
function agentPicker() {
  const selects = agentChoices()?.map(([name, label, options]) =>
    control(chosenAgent(), name, { 'aria-label': label, ...options }),
  );
  return selects ? h('span.picker', selects) : agentNotice();
}

/** The choice of agent in a dialog, which begins with `agentNotice`; nothing without one. */
function agentFields(form) {
  const fields = agentChoices()?.map(([name, label, options]) =>
    field(form, name, label, { values: chosenAgent(), ...options }),
  );
  return fields && fieldRow(fields);
}

/** A running job with its live line, or why it has failed; nothing otherwise. */
function jobProgress(job) {
  if (job?.status === 'failed') {
    return note(
      'danger',
      h('strong', `${jobTitle(job)} failed. `),
      failureText(jobDetail(job).error ?? ''),
      h('div.actions', retryButton(job)),
    );
  }
  return (
    isRunning(job) &&
    h(
      'a.working',
      { key: job.id, href: linkTo({ view: 'agent', job: job.id, card: '' }) },
      icon('busy'),
      h('div', h('strong', jobTitle(job)), h('p.live', liveLine(job))),
      h('span.clock', jobTime(job)),
    )
  );
}

/** Starts a failed job once more, with the same words. */
function retryButton(job) {
  const { key, words = '' } = job;
  const request = key ? cardRequest(key, words) : { message: words };
  const start = begunJobs.get(job.id) ?? (job.table === 'agent' && request.message && ['jobs', request]);
  if (!start) return null;
  const again = async () => {
    const goOn = goFromHere();
    const reply = await startJob(...start);
    if (address.view === 'agent') goOn({ job: reply.job }, { replace: true });
  };
  return button('Try again', again, { icon: 'again', 'aria-label': `Try again: ${jobTitle(job)}` });
}
