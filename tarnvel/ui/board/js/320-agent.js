// The agent: a free request, what it has been doing, and how to work with it in a terminal.

const JOB_STATES = {
  running: ['Running', 'accent', 'busy'],
  done: ['Done', 'success', 'check'],
  failed: ['Failed', 'danger', 'warning'],
};

function jobReport(job) {
  const { lines = [], summary, error, created = [] } = jobDetail(job);
  const cards = unique([job.key, ...created]).filter(cardOf);
  return h(
    'div.report.stack',
    error && note('danger', failureText(error)),
    lines.filter((line) => line.startsWith('⚠')).map((line) => note('warning', withoutEmoji(line))),
    summary && markdown(summary),
    cards.length > 0 &&
      h(
        'div.actions',
        cards.map((key) =>
          h('a.chip', { href: cardLink(key) }, h('span.key', key), h('span', cardOf(key).task)),
        ),
      ),
    lines.length > 0 &&
      h(
        'div.lines',
        lines.map((line) => h('p', line)),
      ),
    !error &&
      !summary &&
      !lines.length &&
      h('p.faint', isRunning(job) ? 'Starting…' : 'It had nothing to tell.'),
  );
}

function jobRow(job, index) {
  const open = address.job ? address.job === job.id : index === 0;
  const [state, tone, picture] = JOB_STATES[job.status] ?? [capital(job.status)];
  const started = new Date(job.started * 1000).toLocaleTimeString([], { hour: '2-digit', minute: '2-digit' });
  return h(
    'div.job',
    { key: `${job.table} ${job.id}` },
    h(
      'a.row',
      { href: linkTo({ job: open ? 'none' : job.id }), 'aria-expanded': open },
      icon(open ? 'down' : 'right'),
      h('strong.grows', jobTitle(job)),
      h('span.faint', started),
      h('span.clock', jobTime(job)),
      badge(state, tone, picture),
    ),
    open && jobReport(job),
  );
}

function integrationBlock({ workdir, prompt, claudeFound, installHint }) {
  const form = keptForm('verify');
  const verify = async (values) => (values.result = await post('verify-runner'));
  const { result } = form.values;
  const copyable = (label, text) =>
    h('div.row', h('span.name', label), h('code.grows.wraps', text), copyButton(text, label.toLowerCase()));
  return block(
    {
      title: 'In your own terminal',
      hint: 'Start your coding agent in this folder, and give it the first prompt.',
      actions: workButton(form, 'Test the agent', verify),
    },
    refusalOf(form),
    result?.ok &&
      note(
        'success',
        dotted('The agent answers', result.version && `version ${result.version}`, result.path),
      ),
    (result ? !result.ok : !claudeFound) &&
      note('warning', h('strong', 'No agent was found on this machine.'), h('p', markdownLine(installHint))),
    h('div.rows', copyable('Folder', workdir), copyable('First prompt', prompt)),
  );
}

function agentView() {
  const form = keptForm('agent', { message: '' });
  const start = async ({ message }) => {
    const { job } = await startJob('jobs', { message });
    form.values.message = form.values.message.replace(message, '');
    go({ job }, { replace: true });
  };
  return sheet(
    block(
      {
        title: 'Ask the agent',
        hint: 'It may change code and cards. It can neither accept a card nor change a request.',
      },
      formOf(
        '.stack',
        form,
        start,
        control(form.values, 'message', {
          rows: 3,
          required: true,
          'aria-label': 'Request to the agent',
          placeholder: 'Take the next card that is ready, and tell me what you did.',
        }),
        refusalOf(form),
        h('div.actions', submitButton(form, 'Start', { icon: 'agent' })),
      ),
    ),
    block(
      { title: 'Recent work' },
      rowList(hubJobs().map(jobRow), 'The agent has done nothing since the board was started.'),
    ),
    loaded(served('integration', { every: POLL_MS.seldom }), integrationBlock),
  );
}
