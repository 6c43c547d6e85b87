// The workflow: statuses, the moves allowed between them, and moving cards off a status.

const STAGE_NAMES = {
  todo: 'Not started',
  inprog: 'Under way',
  totest: 'In review',
  revise: 'Sent back',
  done: 'Finished',
};

/** The rows of the editor. A row's `next` holds rows, so that renaming loses no rule; null allows every move. */
function workflowRows({ statuses, transitions }) {
  const rows = statuses.map((status) => ({
    ...status,
    savedAs: status.name,
    aliases: (status.aliases ?? []).join(', '),
  }));
  for (const row of rows) {
    const next = transitions?.[row.name];
    row.next = next ? new Set(rows.filter((other) => next.includes(other.name))) : null;
  }
  return rows;
}

/** The stages without which the board could not start, finish or send back a card. */
const NEEDED_STAGES = ['todo', 'done', 'revise'];

/** Refuses what the server would refuse, in the words of this view. */
function checkWorkflow({ statuses }) {
  const missing = NEEDED_STAGES.find((needed) => !statuses.some(({ stage }) => stage === needed));
  if (missing) throw new Refusal(`One status has to mean “${STAGE_NAMES[missing]}”.`);
  const known = new Set();
  for (const word of statuses.flatMap(({ name, aliases }) => [name, ...aliases])) {
    if (known.has(word.trim().toLowerCase()))
      throw new Refusal(`“${word.trim()}” can be the name, or another name, of one status only.`);
    known.add(word.trim().toLowerCase());
  }
}

async function sendWorkflow(action, model) {
  checkWorkflow(model);
  try {
    await post('workflow', { action, model });
  } catch (error) {
    const names = Object.keys(error.reply?.inUse ?? {});
    if (names.length)
      error.message = `There are cards in ${names.join(', ')}. Move them first, or let another status have that name among its other names.`;
    throw error;
  }
}

function workflowOfRows(rows) {
  const status = ({ name, savedAs, stage, progress, aliases, wip }) => {
    // Cards carry the old name of a renamed status, and their logs tell when they had it.
    const old = savedAs && !rows.some((row) => sameName(row.name, savedAs)) ? [savedAs] : [];
    const words = unique([...aliases.split(','), ...old].map((word) => word.trim())).filter(
      (word) => word && !sameName(word, name),
    );
    return { name, stage, progress: Number(progress), aliases: words, wip: wip ? Number(wip) : undefined };
  };
  const rule = (row) => [row.name, rows.filter((other) => row.next.has(other)).map((other) => other.name)];
  // Where another status takes a name over, the cards that carry it go with theirs.
  const renamed = rows.filter(({ name, savedAs }) => savedAs && !sameName(name, savedAs));
  return {
    statuses: rows.map(status),
    transitions: Object.fromEntries(rows.filter((row) => row.next).map(rule)),
    renamed: Object.fromEntries(renamed.map(({ name, savedAs }) => [savedAs, name])),
  };
}

function migrateDialog(model, from, count) {
  const targets = model.statuses.map((status) => status.name).filter((name) => name !== from);
  openDialog({
    title: `Move ${counted(count, 'card')} out of ${from}`,
    values: { to: targets[0] },
    fields: (form) => field(form, 'to', 'New status', { options: targets }),
    submit: 'Move',
    async work({ to }) {
      const { migrated } = await post('workflow', { action: 'migrate', from, to });
      toast(`${counted(migrated, 'card')} moved to ${to}`);
    },
  });
}

function statusLine(model, rows, row) {
  const at = rows.indexOf(row);
  const count = model.usage[row.savedAs] ?? 0;
  const shift = (by) => () => rows.splice(at + by, 0, ...rows.splice(at, 1));
  const entries = () => [
    at > 0 && { label: 'Move up', icon: 'up', run: shift(-1) },
    at < rows.length - 1 && { label: 'Move down', icon: 'down', run: shift(1) },
    count > 0 && {
      label: 'Move its cards…',
      icon: 'right',
      run: () => migrateDialog(model, row.savedAs, count),
    },
    { label: 'Remove', icon: 'trash', danger: true, run: () => removeFrom(rows, row) },
  ];
  const cell = (name, label, options) =>
    h(
      'td',
      control(row, name, {
        id: `${keyOfRow(row)}-${name}`,
        'aria-label': `${label} of ${row.name}`,
        ...options,
      }),
    );
  return h(
    'tr',
    { key: keyOfRow(row) },
    h('td', icon(row.stage)),
    cell('name', 'Name', { required: true }),
    cell('stage', 'Meaning', { options: Object.entries(STAGE_NAMES) }),
    cell('progress', 'Progress', { type: 'number', min: 0, max: 100 }),
    cell('wip', 'Limit', { type: 'number', min: 1, placeholder: '—' }),
    cell('aliases', 'Other names', { placeholder: '—' }),
    h('td.faint', count),
    h('td', moreButton(`Actions for ${row.name}`, entries)),
  );
}

function table(headings, rows) {
  return h(
    'div.rows.scrolls',
    h(
      'table.grid',
      h(
        'thead',
        h(
          'tr',
          headings.map((text) => (text ? h('th', { scope: 'col' }, text) : h('td'))),
        ),
      ),
      h('tbody', rows),
    ),
  );
}

function transitionTable(rows) {
  const allow = (from, to, on) => {
    const others = rows.filter((row) => row !== from);
    from.next ??= new Set(others);
    toggle(from.next, to, on);
    if (others.every((row) => from.next.has(row))) from.next = null;
  };
  const cell = (from, to) =>
    h(
      'td.centred',
      from !== to &&
        h('input', {
          type: 'checkbox',
          'aria-label': `From ${from.name} to ${to.name}`,
          checked: !from.next || from.next.has(to),
          onchange: ({ target }) => allow(from, to, target.checked),
        }),
    );
  return table(
    ['From ↓ to →', ...rows.map((row) => row.name)],
    rows.map((from) =>
      h(
        'tr',
        { key: keyOfRow(from) },
        h('th', { scope: 'row' }, from.name),
        rows.map((to) => cell(from, to)),
      ),
    ),
  );
}

function workflowTab(model) {
  const { statuses: current, transitions } = model;
  const form = formAbout(
    { current, transitions },
    'workflow',
    () => ({ rows: workflowRows(model) }),
    (values) => workflowOfRows(values.rows),
  );
  const { rows } = form.values;
  const edited = workflowOfRows(rows);
  const reset = () => forget('form workflow');
  const save = async () => {
    await sendWorkflow('save', edited);
    reset();
    toast('The workflow is saved');
  };
  const check = async () => {
    await sendWorkflow('preview', edited);
    toast('This workflow can be saved');
    return false;
  };
  const add = () => {
    const row = { name: '', stage: 'inprog', progress: 50, aliases: '', next: null };
    const finished = rows.findIndex(({ stage }) => stage === 'done');
    rows.splice(finished < 0 ? rows.length : finished, 0, row);
    focusOn(`${keyOfRow(row)}-name`);
  };
  const presets = () =>
    model.presets.map((preset) => ({
      label: preset.name,
      run: () => (form.values.rows = workflowRows(preset)),
    }));
  const strays = (counts) =>
    Object.entries(counts).map(([status, count]) =>
      h(
        'div.row',
        { key: status },
        h('strong.grows', status),
        h('span.faint', counted(count, 'card')),
        button('Move them', () => migrateDialog(model, status, count), { kind: 'quiet' }),
      ),
    );
  const inUse = form.refusal?.reply.inUse;
  const statuses = block(
    {
      title: 'Statuses',
      hint: 'The lanes of the board, from left to right.',
      actions: [
        model.presets.length > 0 && button(['Take a preset', icon('down')], null, opensMenu(presets)),
        button('New status', add, { icon: 'plus' }),
      ],
    },
    table(
      ['', 'Name', 'Meaning', 'Progress, %', 'Limit', 'Other names', 'Cards', ''],
      rows.map((row) => statusLine(model, rows, row)),
    ),
    inUse && rowList(strays(inUse)),
  );
  return formOf(
    '.decides',
    form,
    save,
    sheet(
      statuses,
      block(
        { title: 'Allowed moves', hint: 'Untick a move to forbid it on the board.' },
        transitionTable(rows),
      ),
      Object.keys(model.unlisted).length > 0 &&
        block({ title: 'On cards, but no status of this hub' }, rowList(strays(model.unlisted))),
    ),
    form.unsent &&
      decisionFooter(
        refusalOf(form) ??
          (form.overtaken
            ? 'Somebody has changed the workflow meanwhile. Saving yours replaces that.'
            : 'Nothing is changed before you save.'),
        button('Undo my changes', () => putAside('workflow'), { kind: 'quiet' }),
        workButton(form, 'Check', check),
        submitButton(form, 'Save the workflow'),
      ),
  );
}
