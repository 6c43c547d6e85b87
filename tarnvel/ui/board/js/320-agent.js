// The agent: a free request, what it has been doing, and how to work with it in a terminal.

const JOB_STATES = {
  running: ['Running', 'accent', 'busy'],
  asks: ['Asks you', 'accent', 'question'],
  asked: ['Asked you', 'accent', 'question'],
  done: ['Done', 'success', 'check'],
  failed: ['Failed', 'danger', 'warning'],
};

/** What a job's line begins with when somebody should look into it. */
const WARNING = '⚠';

/** What the agent did, step by step: calls of one kind in a row are one line, the originals a click away. */
function jobSteps(job, { lines = [], tools = [] }) {
  const steps = [];
  lines.forEach((line, i) => {
    if (line.startsWith(WARNING)) return;
    const text = lineWords(line, tools[i]);
    const original = tools[i] && line.replace(/^▸ /, '');
    if (original && steps.at(-1)?.text === text) steps.at(-1).originals.push(original);
    else steps.push({ text, originals: original ? [original] : [] });
  });
  const step = ({ text, originals }, index) =>
    originals.length
      ? h(
          'details',
          { key: `${index} ${text}` },
          h('summary', text, originals.length > 1 && h('span.faint', ` ${originals.length} times`)),
          originals.map((original) => h('code', original)),
        )
      : h('p', text);
  return (
    steps.length > 0 &&
    h(
      'details.steps-taken',
      { key: `${isRunning(job)}`, open: isRunning(job) || null },
      h('summary', isRunning(job) ? 'Its last steps' : 'What it did last'),
      h('div.lines', steps.map(step)),
    )
  );
}

function jobReport(job) {
  const detail = jobDetail(job);
  const { lines = [], summary, error, created = [] } = detail;
  const cards = unique([job.key, ...created]).filter(cardOf);
  const question = allQuestions().find(({ path }) => path === JOB_PATHS[job.table](job));
  return h(
    'div.report.stack',
    question &&
      note(
        'accent',
        h('strong', question.questions[0].question),
        h(
          'div.actions',
          button(question.expired ? 'Answer late' : 'Answer', question.run, { kind: 'primary' }),
        ),
      ),
    error && note('danger', failureText(error), h('div.actions', retryButton(job))),
    lines.filter((line) => line.startsWith(WARNING)).map((line) => note('warning', withoutEmoji(line))),
    job.words && job.words !== job.name && h('p.verbatim.faint', job.words),
    summary && markdown(summary),
    cards.length > 0 &&
      h(
        'div.actions',
        cards.map((key) =>
          h(
            'a.chip',
            { href: cardLink(key) },
            icon(cardIcon(cardOf(key))),
            h('span.key', key),
            h('span', cardOf(key).task),
          ),
        ),
      ),
    jobSteps(job, detail),
    !error &&
      !summary &&
      !lines.length &&
      h('p.faint', isRunning(job) ? 'At work…' : 'It had nothing to tell.'),
  );
}

/** When a job began: "22:35", and the day before that when it is another one. */
function momentText(seconds) {
  const moment = new Date(seconds * 1000).toLocaleString('sv');
  const day = dayText(moment);
  return dotted(day !== 'today' && day, moment.slice(11, 16));
}

function jobRow(job, index) {
  const open = address.job ? address.job === job.id : index === 0;
  const asking = job.asks && (isRunning(job) ? 'asks' : 'asked');
  const [state, tone, picture] = JOB_STATES[asking || job.status] ?? [capital(job.status)];
  return h(
    'div.job',
    { key: `${job.table} ${job.id}` },
    h(
      'a.row',
      { href: linkTo({ job: open ? 'none' : job.id }), 'aria-expanded': open },
      icon(open ? 'down' : 'right'),
      h('span.grows', h('strong', jobTitle(job)), h('span.faint', cardOf(job.key)?.task)),
      h('span.time.faint', dotted(momentText(job.started), jobTime(job))),
      badge(state, tone, picture),
    ),
    open && jobReport(job),
  );
}

function integrationBlock({ workdir, prompt, installHint }) {
  const form = keptForm('verify');
  const verify = async () => (form.result = await post('verify-runner'));
  const { result } = form;
  const copyable = (label, text) =>
    h('div.row', h('span.name', label), h('code.grows.wraps', text), copyButton(text, label.toLowerCase()));
  return block(
    {
      title: 'For developers: in a terminal',
      hint: 'Start your coding agent in this folder, and give it the first prompt.',
      actions: workButton(form, 'Test the agent', verify),
    },
    refusalOf(form),
    result?.ok &&
      note(
        'success',
        dotted('The agent answers', result.version && `version ${result.version}`, result.path),
      ),
    result &&
      !result.ok &&
      note('warning', h('strong', 'No agent was found on this computer.'), h('p', markdownLine(installHint))),
    h('div.rows', copyable('Folder', workdir), copyable('First prompt', prompt)),
  );
}

function agentView() {
  const form = keptForm('agent', { message: '' });
  const start = async ({ message }, goOn) => {
    const { job, mode } = await startJob('jobs', { message }, { quiet: true });
    form.fallback = FALLBACKS[mode];
    form.values.message = form.values.message.replace(message, '');
    goOn({ job }, { replace: true });
  };
  const busy = hubJobs().some((job) => job.table === 'agent' && isRunning(job));
  return sheet(
    block(
      {
        title: 'Ask the agent',
        hint: 'It may change code and cards. It can neither accept a card nor change a request.',
        actions: agentNotice(),
      },
      formOf(
        '.stack',
        form,
        start,
        control(form.values, 'message', {
          id: `${form.id}-message`,
          rows: 3,
          required: true,
          'aria-label': 'Request to the agent',
          placeholder: 'Take the next card that is ready, and tell me what you did.',
        }),
        form.fallback && note('accent', form.fallback),
        refusalOf(form, 'message'),
        refusalOf(form),
        h(
          'div.actions',
          submitButton(form, 'Start', { icon: 'agent', disabled: busy }),
          busy && h('span.faint', 'One request at a time. You can write the next one already.'),
        ),
      ),
    ),
    block(
      { title: 'Recent work' },
      rowList(hubJobs().map(jobRow), 'The agent has done nothing since the board was started.'),
    ),
    loaded(served('integration', { every: POLL_MS.seldom }), integrationBlock),
  );
}
