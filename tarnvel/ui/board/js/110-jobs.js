// Work that runs in the background: starting it, watching it, and the questions it asks.

const JOB_PATHS = {
  agent: (job) => route`jobs/${job.id}`,
  knowledge: () => 'knowledge',
  discover: () => 'discover',
  addcards: (job) => route`addcards/${job.id}`,
  intake: (job) => route`intake/${job.id}`,
  scope: (job) => route`scope/${job.key}`,
  breakdown: (job) => route`breakdown/${job.id}`,
  release: (job) => route`release/job/${job.id}`,
};
const JOB_NAMES = {
  agent: 'Request to the agent',
  knowledge: 'Building the knowledge base',
  discover: 'Planning the project',
  addcards: 'Adding cards',
  intake: 'Reading back',
  scope: 'Checking the plan of',
  breakdown: 'Planning',
  release: 'Writing',
};

/** What it means when a job was answered without an agent at work. */
const FALLBACKS = {
  inbox: 'No agent here — queued in the inbox for the next agent session.',
  none: 'No agent here — it is left for the next agent session.',
  seed: 'No agent here — made from your own words alone.',
  degraded: 'No agent here — the hub wrote a plain summary instead.',
};

const isRunning = (job) => job?.status === 'running';
const pollOfJob = (job) => (isRunning(job) ? POLL_MS.live : POLL_MS.seldom);
const jobTitle = (job) => [JOB_NAMES[job.table], job.key].filter(Boolean).join(' ');

const JOBS_POLL = { every: (last) => (last?.jobs.some(isRunning) ? POLL_MS.live : POLL_MS.usual) };
/** For an answer that has a job's status. */
const WHILE_RUNNING = { every: (job) => (isRunning(job) ? POLL_MS.live : POLL_MS.usual) };

/** Newest first. */
function hubJobs() {
  const { data } = served('jobs', JOBS_POLL);
  return derived('jobs', [data], () => data?.jobs.toSorted((a, b) => b.started - a.started) ?? []);
}

/** The job's own answer, with its lines; empty until that has come. */
function jobDetail(job) {
  const { data } = served(JOB_PATHS[job.table](job), { every: pollOfJob(job) });
  return (job.table === 'scope' ? data?.job : data) ?? {};
}

const latestJob = (table, key) =>
  hubJobs().find((job) => job.table === table && (!key || job.key === key.toUpperCase()));
const jobTime = (job) => durationText((job.ended ?? secondsNow()) - job.started);
const liveLine = (job) => capital(withoutEmoji(jobDetail(job).lines?.at(-1) ?? 'Starting…'));
const showJob = (job) => go({ view: 'agent', job: job.id, card: '' });

/** The views that show what a job without a card has made. */
const OUTCOME_VIEWS = { discover: 'plan', addcards: 'hierarchy', knowledge: 'knowledge' };

/** Leads to what an ended job has made, or to its report. */
function outcomeAction(job) {
  const made = job.status !== 'failed';
  if (made && job.key) return openCardAction(job.key);
  const view = made && OUTCOME_VIEWS[job.table];
  return { label: 'Show', run: () => (view ? go({ view, tab: '', card: '' }) : showJob(job)) };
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
    toast(`${jobTitle(job)} ${failed ? 'failed' : 'is done'}`, {
      tone: failed ? 'danger' : 'success',
      action: outcomeAction(job),
    });
  }
}

/** Starts a job with the person's choice of agent, and says so when there is none to do it. */
async function startJob(path, body) {
  const reply = await post(path, { ...chosenAgent(), ...body });
  if (FALLBACKS[reply.mode]) toast(FALLBACKS[reply.mode], { tone: 'accent' });
  return reply;
}

const EFFORT_NAMES = { xhigh: 'Very high', max: 'Maximum' };

/** Which agent is to do the work, and how hard it thinks: [name, label, options] of the two; null without an agent. */
function agentChoices() {
  const { data } = served('engines', { every: POLL_MS.seldom });
  const engines = data?.engines.filter((engine) => engine.found) ?? [];
  if (data && !engines.length) return null;
  const models = engines.flatMap(({ id, label, models: names }) => [
    [id, label],
    ...names.map((model) => [`${id}:${model}`, `${label} · ${model}`]),
  ]);
  const efforts = (data?.efforts ?? []).map((effort) => [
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
const noAgent = () => h('span.picker.faint', icon('info'), 'No agent on this machine');

/** The choice of agent beside a button. */
function agentPicker() {
  const selects = agentChoices()?.map(([name, label, options]) =>
    control(chosenAgent(), name, { 'aria-label': label, ...options }),
  );
  return selects ? h('span.picker', selects) : noAgent();
}

/** The choice of agent in a dialog. */
function agentFields(form) {
  const fields = agentChoices()?.map(([name, label, options]) =>
    field(form, name, label, { values: chosenAgent(), ...options }),
  );
  return fields ? fieldRow(fields) : noAgent();
}

/** A running job with its live line, or why it has failed; nothing otherwise. */
function jobProgress(job) {
  if (job?.status === 'failed') {
    return note('danger', h('strong', `${jobTitle(job)} failed. `), failureText(jobDetail(job).error ?? ''));
  }
  return (
    isRunning(job) &&
    h(
      'div.working',
      { key: job.id },
      icon('busy'),
      h('div', h('strong', jobTitle(job)), h('p.live', liveLine(job))),
      h('span.clock', jobTime(job)),
    )
  );
}

/** The questions that wait for the person, each with the address that takes its answer. */
function openQuestions() {
  const jobs = hubJobs();
  const askers = jobs.filter((job) =>
    isRunning(job) ? ['agent', 'breakdown'].includes(job.table) : job === latestJob('agent'),
  );
  const asked = askers.map((job) => ({
    path: JOB_PATHS[job.table](job),
    from: jobTitle(job),
    ...jobDetail(job).question,
  }));
  const chat = currentChat();
  if (chat) asked.push({ path: route`chat/${chat.id}`, from: 'Chat', ...chat.question });
  return asked.filter((question) => question.id && !putOffQuestions.has(question.path + question.id));
}

const putOffQuestions = new Set();
const LONGEST_ANSWER = 2000;

function questionFields(form, { question, header, options = [], multiSelect }, index) {
  const answer = (form.values[index] ??= { picks: new Set(), words: '' });
  const pick = (label, on) => {
    if (!multiSelect) Object.assign(answer, { picks: new Set(), words: '' });
    toggle(answer.picks, label, on);
  };
  return h(
    'fieldset',
    h('legend', header && badge(header, 'accent'), h('strong', question)),
    h(
      'div.options',
      options.map(({ label, description }) =>
        h(
          'label.option',
          h('input', {
            type: multiSelect ? 'checkbox' : 'radio',
            name: `${form.id}-${index}`,
            checked: answer.picks.has(label),
            onchange: ({ target }) => pick(label, target.checked),
          }),
          h('span', h('strong', label), description && h('span.faint', description)),
        ),
      ),
    ),
    control(answer, 'words', {
      'aria-label': `Your own answer to: ${question}`,
      placeholder: options.length ? 'Or answer in your own words' : 'Your answer',
      maxlength: LONGEST_ANSWER,
      required: !answer.picks.size,
      changed: () => multiSelect || answer.picks.clear(),
    }),
  );
}

function questionBox({ path, from, id, questions, preface, deadline, expired }) {
  const form = keptForm(`question ${path} ${id}`);
  const answerTo = ({ question, multiSelect }, index) => {
    const { picks, words } = form.values[index];
    const all = [...picks, words.trim()].filter(Boolean);
    return [question, multiSelect ? all : all[0]];
  };
  const send = async () => {
    const { job } = await post(`${path}/answer`, {
      id,
      answers: Object.fromEntries(questions.map(answerTo)),
    });
    // A late answer is taken up by a new job, which is the newest and so the open one.
    if (job) go({ job: '' }, { replace: true });
    toast('Your answer is on its way');
  };
  return formOf(
    '.question',
    form,
    send,
    h(
      'header',
      icon('question'),
      h('h2', `The agent has ${questions.length > 1 ? `${questions.length} questions` : 'a question'}`),
      h('span.faint', from),
      h(
        'span.clock',
        expired
          ? 'Time is up — answer late, the work continues'
          : `${durationText(Date.parse(deadline) / 1000 - secondsNow())} left`,
      ),
    ),
    preface && markdown(preface),
    questions.map((question, index) => questionFields(form, question, index)),
    h(
      'div.actions',
      submitButton(form, 'Answer'),
      expired && button('Not now', () => putOffQuestions.add(path + id), { kind: 'quiet' }),
      refusalOf(form),
    ),
  );
}
