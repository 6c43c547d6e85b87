// Settings: the project, its task types and labels, the rules for agents.

const SETTINGS_TABS = [
  ['project', 'Project', '', 'code deadline language sections editor'],
  ['workflow', 'Workflow', '', 'statuses moves'],
  ['types', 'Task types'],
  ['labels', 'Labels'],
  ['rules', 'Rules'],
];
/** The site's search knows these codes. */
const LANGUAGES = [
  ['', 'That of the requests'],
  ['en', 'English'],
  ['de', 'Deutsch'],
  ['fr', 'Français'],
  ['es', 'Español'],
  ['it', 'Italiano'],
  ['pt', 'Português'],
  ['nl', 'Nederlands'],
  ['da', 'Dansk'],
  ['sv', 'Svenska'],
  ['no', 'Norsk'],
  ['fi', 'Suomi'],
  ['pl', 'Polski'],
  ['cs', 'Čeština'],
  ['hu', 'Magyar'],
  ['ro', 'Română'],
  ['tr', 'Türkçe'],
  ['ru', 'Русский'],
  ['uk', 'Українська'],
  ['ar', 'العربية'],
  ['hi', 'हिन्दी'],
  ['ja', '日本語'],
  ['ko', '한국어'],
  ['zh', '中文'],
];

const PROJECT_CODE = {
  pattern: '\\s*[A-Za-z][A-Za-z0-9\\-]*\\s*',
  maxlength: 12,
  title: 'A project code has letters from A to Z, digits and hyphens, a letter first.',
};

function newSectionDialog() {
  const refuse = ({ title }) => {
    throw new Refusal(`There is a section ${title} already.`, { field: 'text' });
  };
  askFor({
    title: 'New section',
    label: 'Name',
    submit: 'Create',
    async work(name) {
      const namesake = hub.sections.find(({ title }) => sameName(withoutEmoji(title), name));
      if (namesake) refuse(namesake);
      const { section, added } = await post('section', { name });
      if (!added.length) refuse(sectionOf(section));
    },
  });
}

function renameSectionDialog({ name, title }) {
  askFor({
    title: `Rename “${title}”`,
    label: 'Name',
    value: title,
    submit: 'Rename',
    work: (text) => post('section', { rename: name, title: text }),
  });
}

/** A value of the hub with its own Save. */
function settingLine(path, name, label, current, options) {
  const form = formAbout({ current }, `setting ${name}`, () => ({ [name]: current ?? '' }));
  const save = async (values) => {
    await post(path, values);
    toast(`${label} saved`);
  };
  const hint = form.overtaken ? `Somebody has set it to “${current || 'nothing'}” meanwhile.` : options.hint;
  return formOf(
    '.setting',
    form,
    save,
    field(form, name, label, { ...options, hint }),
    form.unsent && submitButton(form, 'Save'),
    refusalOf(form),
  );
}

/** Only with the editors that are on this computer. */
function ideBlock() {
  if (!hub.ides.length) return null;
  const choices = hub.ides.map(({ id, label }) => [id, label]);
  const known = choices.some(([id]) => id === preference('ide'));
  const ide = known ? preference('ide') : choices[0][0];
  const form = keptForm('ide');
  const write = (open) => async () => (form.result = await post('workspace', { ide, open }));
  const { result } = form;
  return block(
    {
      title: 'Open in an editor',
      hint: 'A project file of your own that shows the hub beside its code. It is kept out of git.',
    },
    h(
      'div.actions',
      control({ ide }, 'ide', {
        'aria-label': 'Editor',
        options: choices,
        changed: (chosen) => prefer('ide', chosen),
      }),
      workButton(form, 'Open', write(true)),
      workButton(form, 'Only write the file', write(false), { kind: 'quiet' }),
    ),
    refusalOf(form),
    result &&
      note(
        result.opened || !result.note ? 'success' : 'warning',
        result.note && h('p', capital(result.note)),
        h('p', `The project is ${result.path}`),
      ),
    result?.missing.map(({ id, path }) => note('warning', `The repository ${id} is not at ${path}.`)),
  );
}

function projectTab() {
  const row = (section) =>
    h(
      'div.row',
      { key: section.name },
      h('strong.grows', section.title),
      h('span.faint', counted(section.stats.total, 'card')),
      iconButton('edit', `Rename ${section.title}`, () => renameSectionDialog(section)),
    );
  return [
    block(
      { title: hub.project.name },
      fieldRow(
        settingLine('projectcode', 'code', 'Project code', hub.project.code, {
          ...PROJECT_CODE,
          hint: 'The keys of new cards begin with it.',
        }),
        settingLine('deadline', 'deadline', 'Deadline', hub.deadline, {
          type: 'date',
          hint: 'The forecast counts towards it.',
        }),
        settingLine('projectcode', 'language', 'Language', hub.project.language, {
          options: LANGUAGES,
          hint: 'Agents write in it.',
        }),
      ),
    ),
    block(
      {
        title: 'Sections',
        hint: 'The large parts of the project.',
        actions: button('New section', newSectionDialog, { icon: 'plus' }),
      },
      rowList(hub.sections.map(row), 'There are no sections yet.'),
    ),
    ideBlock(),
  ];
}

/** A list of names that cards use: the task types, or the labels. The `fixed` one cannot be removed. */
function vocabulary({ path, noun, title, hint, names, fixed, model: { usage, unlisted }, remove }) {
  const form = keptForm(path, { name: '' });
  const uses = (name) =>
    Object.entries(usage).reduce((sum, [spelled, count]) => sum + (sameName(spelled, name) ? count : 0), 0);
  const add = async ({ name }) => {
    await post(path, { action: 'add', name });
    // The person may have typed on.
    if (form.values.name.startsWith(name)) form.values.name = form.values.name.slice(name.length);
  };
  const rename = (name) =>
    askFor({
      title: `Rename “${name}”`,
      text: uses(name) > 0 && `${counted(uses(name), 'card gets', 'cards get')} the new name.`,
      label: 'Name',
      value: name,
      submit: 'Rename',
      work: (to) => post(path, { action: 'rename', name, to }),
    });
  const row = (name, ...rest) =>
    h('div.row', { key: name }, h('strong.grows', name), h('span.faint', counted(uses(name), 'card')), rest);
  const listed = (name) =>
    row(
      name,
      name === fixed && badge('Default'),
      iconButton('edit', `Rename ${name}`, () => rename(name)),
      name === fixed
        ? h('span.no-button')
        : iconButton('trash', `Remove ${name}`, () => remove(name, uses(name))),
    );
  const stray = (name) =>
    row(
      name,
      button('Add to the list', () => post(path, { action: 'add', name }), { icon: 'plus', kind: 'quiet' }),
    );
  return [
    block(
      { title, hint },
      rowList(names.map(listed), `There are no ${noun}s yet.`),
      formOf(
        '.line',
        form,
        add,
        control(form.values, 'name', {
          required: true,
          'aria-label': `New ${noun}`,
          placeholder: `New ${noun}`,
        }),
        submitButton(form, 'Add', { kind: null, icon: 'plus' }),
      ),
      refusalOf(form),
    ),
    unlisted.length > 0 && block({ title: 'On cards, but not in the list' }, rowList(unlisted.map(stray))),
  ];
}

function typesTab(model) {
  const remove = (name, count) =>
    openDialog({
      title: `Remove “${name}”?`,
      text: !count && 'No card is of this type.',
      values: { migrate_to: count ? model.default : '' },
      fields:
        count > 0 &&
        ((form) =>
          field(form, 'migrate_to', `Its ${counted(count, 'card becomes', 'cards become')}`, {
            options: model.types.filter((other) => other !== name),
          })),
      submit: 'Remove',
      danger: true,
      work: (values) => post('task-types', { action: 'remove', name, ...values }),
    });
  return vocabulary({
    path: 'task-types',
    noun: 'task type',
    title: 'Task types',
    hint: 'What kind of work a card is. Each card has one.',
    names: model.types,
    fixed: model.default,
    model,
    remove,
  });
}

function labelsTab(model) {
  const remove = (name, count) =>
    openDialog({
      title: `Remove “${name}”?`,
      text: `It is no longer offered.${count ? ` It stays on ${counted(count, 'card')}.` : ''}`,
      submit: 'Remove',
      danger: true,
      work: () => post('labels', { action: 'remove', name }),
    });
  return vocabulary({
    path: 'labels',
    noun: 'label',
    title: 'Labels',
    hint: 'For finding cards again. A card may have several.',
    names: model.labels,
    model,
    remove,
  });
}

const RULE_EXAMPLES = {
  general: 'For example: Ask before you add a library.',
  code: 'For example: Every mended fault gets a test.',
  texts: 'For example: Write for our customers, without technical words.',
};

function ruleEditor(level, { id, title, text: current }) {
  const name = `rule ${level.id} ${id}`;
  const form = formAbout({ text: current }, name, ({ text }) => ({ text }));
  const save = async ({ text }) => {
    await post('rules', { level: level.id, block: id, text });
    toast('The rules are saved');
  };
  return formOf(
    '.stack',
    form,
    save,
    field(form, 'text', title, { rows: 3, placeholder: RULE_EXAMPLES[id], readonly: !level.writable }),
    refusalOf(form),
    form.overtaken &&
      note(
        'warning',
        h('strong', 'Somebody has changed this meanwhile. Saving yours replaces it:'),
        h('p.verbatim', current || 'Nothing'),
      ),
    form.unsent &&
      h(
        'div.actions',
        submitButton(form, 'Save'),
        button('Cancel', () => putAside(name)),
      ),
  );
}

function rulesTab({ levels }) {
  return levels.map((level) => {
    const blocks = level.blocks.filter((rule) => level.writable || rule.text);
    const heading = level.writable
      ? {
          title: 'Rules of this project',
          hint: 'Agents read them with every procedure. Plain sentences work best.',
        }
      : { title: 'Rules of the account', hint: 'They are written on the Account page of the cloud.' };
    return (
      blocks.length > 0 &&
      block(
        heading,
        blocks.map((rule) => ruleEditor(level, rule)),
      )
    );
  });
}

function settingsView() {
  const content = {
    project: projectTab,
    types: () => loaded(served('task-types'), typesTab),
    labels: () => loaded(served('labels'), labelsTab),
    rules: () => loaded(served('rules'), rulesTab),
  };
  const tab = chosenTab('tab', SETTINGS_TABS);
  return [
    h('div.toolbar', tabs('tab', SETTINGS_TABS)),
    tab === 'workflow' ? loaded(served('workflow'), workflowTab) : sheet(content[tab]()),
  ];
}
