// What the page shows: the state of the runner, its settings, its log.

const commandButton = (label, command, body = {}, options = {}) =>
  button(label, () => order(command, body), { busy: underWay.has(errand(command, body)), ...options });

const headline = ({ tone, picture, title, text }, ...buttons) =>
  h(
    'div.card.verdict',
    { role: tone === 'danger' ? 'alert' : null, 'aria-live': 'polite' },
    h('div.emblem', { 'data-tone': tone }, icon(picture)),
    h('div.grows', h('h2', title), h('p', text)),
    buttons.length > 0 && h('div.actions', buttons),
  );

const row = (key, title, lines, ...rest) =>
  h(
    'div.row',
    { key },
    h(
      'div.grows.about',
      h('h3', title),
      [lines]
        .flat()
        .filter(Boolean)
        .map((line) => h('p.faint', line)),
    ),
    rest,
  );

const notice = (tone, text, ...buttons) => note(tone, h('div.grows', text), buttons);

function runControls({ running, paused }) {
  if (!running) return [commandButton('Start', 'start', {}, { kind: 'primary', icon: 'play' })];
  return [
    paused
      ? commandButton('Resume', 'resume', {}, { kind: 'primary', icon: 'play', id: 'pause' })
      : commandButton('Pause', 'pause', {}, { icon: 'pause', id: 'pause' }),
    commandButton('Restart', 'restart'),
    commandButton('Stop', 'stop'),
  ];
}

const personButton = (label, body, person, kind) =>
  commandButton(label, 'people', { user_id: person.user_id, ...body }, { kind });

/** The keys of a person that nobody has accepted yet. Each is accepted by itself: one could be somebody else's. */
const waitingKeys = ({ waiting, accepted }) => waiting ?? (accepted ? [] : [{}]);
const acceptButton = (person, { key }, label = 'Accept') =>
  personButton(label, { action: 'accept', key }, person);
/** Costs the person none of their own keys. */
const refuseButton = (person, { key }) =>
  key && personButton('Not theirs', { action: 'forget', key }, person, 'quiet');

function newKeyNotice(person, entry) {
  const who = entry.handle || person.handle || person.user_id;
  const told = `${who} has signed a job with a key that is new to this computer`;
  return notice(
    'accent',
    [
      h('p', entry.key ? `${told}: ${entry.key}` : `${told}.`),
      h('p.faint', 'Ask them whether this is theirs before you accept it.'),
    ],
    acceptButton(person, entry),
    refuseButton(person, entry),
  );
}

function notices({ update, people, audit }) {
  return [
    update &&
      notice(
        'accent',
        `Version ${update.version} of the runner is available.`,
        commandButton('Update now', 'update'),
      ),
    people.flatMap((person) => waitingKeys(person).map((entry) => newKeyNotice(person, entry))),
    audit.note && notice('warning', sentence(audit.note)),
  ];
}

function accountRow(account, position) {
  const { label = account.state, tone, advice, remedy } = ACCOUNT_STATES[conditionOf(account)] ?? {};
  const job = account.state === 'busy' && account.job;
  const about = dotted(account.workspace_name, hostOf(account), account.serve_org && 'also for colleagues');
  const seen = dotted(
    dated('Last active', account.at),
    account.name && `this computer is called “${account.name}” there`,
  );
  return row(
    account.key,
    [nameOf(account), badge(label, tone)],
    [about, seen],
    h(
      'div.actions',
      commandButton('Open the board', `board/${position}`, {}, { icon: 'outside' }),
      commandButton('Remove', 'remove', { key: account.key }, { kind: 'quiet' }),
    ),
    job &&
      notice(
        'accent',
        [h('strong', job.label || job.type), h('p', dotted(KINDS_OF_WORK[job.type], job.hub))],
        commandButton('Stop the job', 'kill-job', { job: job.id }),
      ),
    advice && notice(tone, advice, remedy?.(account)),
    !advice && account.last_error && notice('warning', sentence(account.last_error)),
  );
}

function openConnectForm() {
  connecting = true;
  go({ view: '' }, { replace: true });
  focusOn(`${keptForm('connect').id}-cloud`);
}

function closeConnectForm() {
  connecting = false;
  forget('form connect');
  history.replaceState(null, '', '/');
}

function connectForm() {
  const form = keptForm('connect', { serve_org: false });
  const connect = async ({ cloud, ...values }) => {
    await tell('connect', { ...values, cloud: cloud.includes('://') ? cloud : `https://${cloud.trim()}` });
    closeConnectForm();
  };
  return formOf(
    '.card.stack',
    form,
    connect,
    h('p', 'Enter the address of your Dovrask and the pairing code that it gives you for this computer.'),
    fieldRow(
      field(form, 'cloud', 'Address', { inputmode: 'url', placeholder: 'https://…', required: true }),
      field(form, 'code', 'Pairing code', { spellcheck: 'false', required: true }),
      field(form, 'name', 'Name of this computer', { placeholder: 'Optional' }),
    ),
    field(form, 'serve_org', 'Also take jobs of my colleagues, not only my own', { type: 'checkbox' }),
    refusalOf(form),
    h(
      'div.actions',
      submitButton(form, 'Connect'),
      state.orgs.length > 0 && button('Cancel', closeConnectForm, { kind: 'quiet' }),
    ),
  );
}

function agentRow(agent) {
  return row(
    agent.harness,
    [agent.label || agent.harness, agent.found ? badge('Installed', 'success') : badge('Not found')],
    dotted(
      agent.version && `Version ${agent.version}`,
      agent.models.length > 0 && `Models: ${agent.models.join(', ')}`,
    ),
    agent.harness === 'claude-cli' && agent.found && commandButton('Update', 'update-agent'),
  );
}

function agentRows({ agents, claude, probing }) {
  const listed = agents.some((agent) => agent.harness === claude.harness);
  const all = !agents.length || listed ? agents : [...agents, claude];
  return rowList(
    all.map(agentRow),
    probing
      ? 'Looking for agents…'
      : 'No agent was found. Install Claude Code or Codex and sign in to it, then look again.',
  );
}

function statusView() {
  const paired = state.orgs.length > 0;
  const calm = !paired && state.app.running && !state.app.paused;
  const probed = state.probing ? 'looking…' : dated('looked for', state.probed_at);
  return [
    h('div.stack', headline(judge(state), ...(calm ? [] : runControls(state.app))), notices(state)),
    block(
      {
        title: 'Accounts',
        actions: paired && !connecting && button('Add an account', openConnectForm, { icon: 'plus' }),
      },
      (connecting || !paired) && connectForm(),
      paired && rowList(state.orgs.map(accountRow)),
    ),
    block(
      {
        title: 'Agents',
        hint: dotted('The programs that do the work', probed),
        actions: commandButton('Look again', 'reprobe'),
      },
      agentRows(state),
    ),
  ];
}

const ALL = '*';

/**
 * "All", and below it what can be chosen instead; what is allowed but unknown stays in the list. `edits` holds
 * what was ticked and not saved yet. Gives the fieldset and the values that are chosen.
 */
function choice(title, edits, allowed, known, whenEmpty) {
  const strangers = allowed.filter((value) => value !== ALL && !known.has(value));
  const labels = new Map([...known, ...strangers.map((value) => [value, value])]);
  const isOn = (value) => edits.get(value) ?? (allowed.includes(ALL) || allowed.includes(value));
  const tick = (value, label) =>
    h(
      'label.tick',
      { key: value },
      h('input', {
        type: 'checkbox',
        checked: isOn(value),
        onchange: ({ target }) => edits.set(value, target.checked),
      }),
      label,
    );
  const all = isOn(ALL);
  const shape = h(
    'fieldset',
    h('legend', title),
    tick(ALL, `All ${title.toLowerCase()}`),
    !all && [...labels].map(([value, label]) => tick(value, label)),
    !all && !labels.size && h('p.faint', whenEmpty),
  );
  return { shape, chosen: all ? [ALL] : [...labels.keys()].filter(isOn) };
}

function allowanceForm({ allow, allow_hubs: hubs, job_types: types, orgs }) {
  const form = keptForm('allow', { hubs: new Map(), types: new Map() });
  const project = (hub) => [hub.guid, dotted(hub.name || hub.guid, orgs.length > 1 && hub.account)];
  const projects = choice(
    'Projects',
    form.values.hubs,
    allow.hubs,
    new Map(hubs.map(project)),
    'Fetch the list of projects to choose among them.',
  );
  const kinds = choice(
    'Kinds of work',
    form.values.types,
    allow.types,
    new Map(types.map((type) => [type, KINDS_OF_WORK[type] ?? type])),
  );
  const save = async () => {
    await tell('allow', { hubs: projects.chosen, types: kinds.chosen });
    forget('form allow');
  };
  return formOf(
    '.card.stack',
    form,
    save,
    h('div.choices', projects.shape, kinds.shape),
    refusalOf(form),
    h(
      'div.actions',
      submitButton(form, 'Save choice', { kind: null }),
      commandButton('Fetch the list of projects', 'allow-hubs', {}, { kind: 'quiet' }),
    ),
  );
}

function personRow(person) {
  const waiting = waitingKeys(person);
  const known = person.accepted || person.keys > waiting.length;
  return row(
    person.user_id,
    [person.handle || person.user_id, known ? badge('Accepted', 'success') : badge('Waiting', 'warning')],
    dotted(
      counted(person.keys, 'key'),
      known && waiting.length > 0 && counted(waiting.length, 'new key waits', 'new keys wait'),
      dated('the newest seen', person.at),
    ),
    waiting.map((entry) => acceptButton(person, entry, entry.key ? `Accept ${entry.key}` : 'Accept')),
    personButton('Forget', { action: 'forget' }, person, 'quiet'),
  );
}

function updateChoices() {
  const choices = [
    ['automatic', 'Automatic', 'Installed between jobs.'],
    ['manual', 'Manual', 'Shown here until you install them.'],
  ];
  const isWanted = ([policy]) => underWay.has(errand('update-policy', { policy }));
  const [chosen] = choices.find(isWanted) ?? [state.update_policy];
  return choices.map(([policy, title, text]) =>
    h(
      'label.option',
      { key: policy },
      h('input', {
        type: 'radio',
        name: 'policy',
        checked: chosen === policy,
        onchange: () => act('update-policy', { policy }),
      }),
      h('span', h('strong', title), h('span.faint', text)),
    ),
  );
}

function limitForm({ summary_chars: own, cloud }) {
  const form = keptForm(`limit ${own}`, { summary_chars: own ?? '' });
  return formOf(
    '.card.stack',
    form,
    (values) => tell('limits', values),
    h(
      'div.actions.limit',
      control(form.values, 'summary_chars', {
        inputmode: 'numeric',
        placeholder: 'No limit',
        'aria-label': 'Longest summary',
      }),
      h(
        'span.grows',
        'characters',
        cloud > 0 && h('span.faint', ` · your accounts take ${numberText(cloud)} at most`),
      ),
      submitButton(form, 'Save limit', { kind: null }),
    ),
    refusalOf(form),
  );
}

function hostPart(hosts) {
  const form = keptForm('host');
  const signIn = async (values) => {
    await tell('host', values);
    forget('form host');
  };
  if (hosts.length) {
    return rowList(
      hosts.map(({ host, user, email, at }) =>
        row(
          host,
          [user || email, badge('Signed in', 'success')],
          dotted(email, dated('since', at, dateOf)),
          commandButton('Sign out', 'host', { host, forget: true }),
        ),
      ),
    );
  }
  return formOf(
    '.card.stack',
    form,
    signIn,
    fieldRow(
      field(form, 'email', 'E-mail address', { type: 'email', required: true }),
      field(form, 'token', 'API token', { type: 'password', required: true }),
    ),
    refusalOf(form),
    h('div.actions', submitButton(form, 'Sign in', { kind: null })),
  );
}

function settingsView() {
  const proof =
    state.job_proof === 'required'
      ? 'Only jobs signed by someone you have accepted are taken. This covers what a job asks for, not the cards and procedures of the project, which the cloud serves.'
      : 'Jobs may be signed by the person who asks; a signature counts once you accept them.';
  return [
    block(
      { title: 'What this computer accepts', hint: 'Other jobs are not done here.' },
      allowanceForm(state),
    ),
    block(
      { title: 'People', hint: proof },
      rowList(state.people.map(personRow), 'Nobody has signed a job yet.'),
    ),
    block(
      {
        title: 'Updates',
        hint: dotted(`Version ${state.package}`, INSTALLATIONS[state.package_kind]),
        actions: commandButton('Update now', 'update'),
      },
      h('div.options', { role: 'radiogroup', 'aria-label': 'Updates' }, updateChoices()),
    ),
    block(
      {
        title: 'What leaves this computer',
        hint: 'The summary of a job is cut to this length before it is sent.',
      },
      limitForm(state.limits),
    ),
    block(
      {
        title: 'Bitbucket',
        hint: 'Lets Dovrask list your repositories. The token stays on this computer.',
      },
      hostPart(state.hosts),
    ),
  ];
}

function facts({ app, engine, orgs, agents, logs, audit }) {
  const runnerOf = (account) =>
    dotted(
      `“${account.key}” in commands and logs`,
      account.runner && `known as ${account.runner}`,
      dated('connected on', account.added_at, dateOf),
      account.engine && `version ${account.engine}`,
      account.pid && `process ${account.pid}`,
    );
  const restarts = dotted(
    String(app.restarts),
    app.crashes > 0 && dotted(`the last ${app.crashes} after a crash`),
  );
  return [
    ['Version', engine],
    ['Started', app.running && ago(app.since)],
    ['Restarts', app.restarts > 0 && restarts],
    ['Last problem', sentence(app.last_error)],
    ['Last update', sentence(app.last_update)],
    ['Icon', TRAYS[app.tray] ? `${app.color}, ${TRAYS[app.tray]}` : 'none on this desktop'],
    ['This page', `127.0.0.1:${PORT} · process ${app.pid}`],
    ...orgs.map((account) => [nameOf(account), runnerOf(account)]),
    ...agents.map((agent) => [agent.label, agent.path]),
    ['Log files', [h('p', logs.runner), h('p', logs.supervisor)]],
    ['Job records', audit.path],
  ]
    .filter(([, value]) => value)
    .map(([name, value]) => [h('dt', name), h('dd', value)]);
}

function logLines(name, title) {
  const follows = keep(`end of ${name}`, () => ({ atEnd: true }));
  return [
    h('h3', { id: `${name}-title` }, title),
    h(
      'pre.log',
      {
        key: name,
        role: 'region',
        'aria-labelledby': `${name}-title`,
        tabindex: 0,
        onscroll: ({ target }) =>
          (follows.atEnd = target.scrollHeight - target.scrollTop - target.clientHeight < 8),
        drawn: (box) => follows.atEnd && (box.scrollTop = box.scrollHeight),
      },
      log[name]?.join('\n') || 'Nothing yet.',
    ),
  ];
}

function activityView() {
  const { audit, last_report: report } = state;
  const alone = matchMedia('(display-mode: standalone)').matches || state.app.tray === 'cocoa';
  return [
    block(
      { title: 'Log', actions: commandButton('Open the log file', 'log') },
      h('div.card.stack', logLines('lines', 'Jobs and accounts'), logLines('supervisor', 'This app')),
    ),
    block(
      { title: 'Records and reports' },
      rowList([
        row(
          'records',
          'Job records',
          `${counted(audit.jobs_month, 'job')} this month, ${audit.mb} MB in all. They stay on this computer.`,
          commandButton('Open the folder', 'audit'),
        ),
        row(
          'report',
          'Something does not work?',
          report
            ? `Your last report, number ${report.id8}, was sent ${ago(report.at)}.`
            : 'A report helps those who look after your Dovrask.',
          h(
            'div.actions',
            commandButton('Check the agents', 'recheck', {}, { kind: 'quiet' }),
            commandButton('Report a problem', 'report'),
          ),
        ),
      ]),
    ),
    block(
      { title: 'About', actions: !alone && button('Open in a window of its own', moveToOwnWindow) },
      h('dl.card.facts', facts(state)),
    ),
  ];
}
