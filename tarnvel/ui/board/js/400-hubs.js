// The hubs of this machine, and the wizard that makes a new one.

const hubUrl = (guid) => route`/hub/${guid}`;

/** A wizard that has made its hub begins anew; one that was left goes on where it was. */
function openWizard() {
  if (keep('wizard', newWizard).made) forget('wizard');
  go({ view: 'new' });
}

function hubList({ hubs }) {
  const create = button('New hub', openWizard, { icon: 'plus', kind: 'primary' });
  if (!hubs.length) {
    return emptyState(
      'board',
      'Welcome to Dovrask',
      'A hub holds one project: its cards, its knowledge and its rules, as plain files that you and your agents share.',
      create,
    );
  }
  const row = ({ guid, name, id, path, problem }) =>
    h(
      'a.row.hub-row',
      { key: guid, href: hubUrl(guid) },
      avatar(name || id || baseName(path)),
      h(
        'span.grows.wraps',
        h('strong', name || id || baseName(path)),
        h('span.faint', path),
        problem && h('span.refusal', icon('warning'), problem),
      ),
      icon('right'),
    );
  return block({ title: 'Your hubs', actions: create }, rowList(hubs.map(row)));
}

/** The packs, each with its domain, and whether its cards have hours. */
const missionsOf = ({ library, untimed }) =>
  library.flatMap(({ domain, missions }) =>
    missions.map((mission) => ({ ...mission, domain, timed: !untimed.includes(mission.id) })),
  );

function workStep(form, missions) {
  const { values } = form;
  const { intake } = missions.find((mission) => mission.id === values.pack) ?? {};
  return [
    h(
      'fieldset.options',
      { 'aria-label': 'Kind of work' },
      missions.map(({ id, name, domain, description }) =>
        h(
          'label.option',
          { key: id },
          h('input', {
            type: 'radio',
            name: 'pack',
            checked: values.pack === id,
            onchange: () => Object.assign(values, { pack: id, business: {} }),
          }),
          h('span', h('strong', name, domain !== name && badge(domain)), h('span.faint', description)),
        ),
      ),
    ),
    refusalOf(form, 'pack'),
    intake?.fields &&
      block(
        { title: intake.title, hint: intake.hint },
        intake.fields.map((entry) =>
          field(form, entry.id, entry.label, { ...packControl(entry), values: values.business }),
        ),
        refusalOf(form, 'business'),
      ),
  ];
}

/** "Harbour Bookings" is HB, "Toolshed" is TOOL: the cards' keys begin with it. */
function codeOf(name) {
  const words = slugOf(name)
    .split('-')
    .filter((word) => /^[a-z]/.test(word));
  return (words.length > 1 ? words.map((word) => word[0]).join('') : (words[0] ?? ''))
    .slice(0, 4)
    .toUpperCase();
}

function projectStep(form) {
  const { values } = form;
  // What was opened stays open, and whoever has to fill something in there finds it open.
  const fold = keep('wizard', newWizard);
  fold.open ||= ['id', 'description', 'sections'].includes(form.refusal?.reply.field);
  // What is proposed follows the name until the person gives it one of their own.
  const followName = (name) => {
    const proposed = { id: slugOf(name).slice(0, 40), code: codeOf(name) };
    for (const [key, value] of Object.entries(proposed))
      if (values[key] === values.proposed[key]) values[key] = value;
    values.proposed = proposed;
    fold.open ||= Boolean(name.trim()) && !proposed.id;
  };
  return [
    field(form, 'name', 'Name of the project', { required: true, changed: followName }),
    field(form, 'requirements_text', 'What do you need?', {
      rows: 6,
      placeholder: 'Who is it for, what must it do, what matters most?',
      hint: 'However rough. Your words stand on the board when you open it, and the agent plans from them.',
    }),
    fieldRow(
      field(form, 'code', 'Project code', {
        ...PROJECT_CODE,
        placeholder: 'SHOP',
        hint: `Cards are called ${values.code || 'SHOP'}-1, ${values.code || 'SHOP'}-2, …`,
      }),
      field(form, 'language', 'Language', {
        options: LANGUAGES,
        hint: 'Agents write in it.',
      }),
    ),
    field(form, 'base_dir', 'Folder', {
      required: true,
      hint: 'The hub, where all this is kept, gets a folder of its own in there. Best beside your code.',
    }),
    h(
      'details.more',
      { open: fold.open, ontoggle: ({ target }) => (fold.open = target.open) },
      h('summary', 'Short name, description, sections'),
      h(
        'div.stack',
        field(form, 'id', 'Short name', {
          required: true,
          hint: 'Small letters, digits and hyphens. Agents call it so.',
        }),
        field(form, 'description', 'In one sentence', {
          hint: 'What every agent is told about the project.',
        }),
        rowsField(form, 'sections', 'Sections', {
          add: 'Add a section',
          hint: 'The large parts of the project. Leave this empty to take the usual ones, or to find them while planning.',
          columns: [['title', 'Name of the section', { required: true }]],
        }),
      ),
    ),
  ];
}

function materialStep(form, missions) {
  const { values } = form;
  const found = served(route`/api/repos?base=${values.base_dir}`, { every: Infinity });
  const repository = (repo) =>
    h(
      'label.row',
      { key: repo.path },
      h('input', {
        type: 'checkbox',
        checked: values.repos.some(({ path }) => path === repo.path),
        onchange({ target }) {
          values.repos = values.repos.filter(({ path }) => path !== repo.path);
          if (target.checked) values.repos.push({ id: repo.name, path: repo.path });
        },
      }),
      h('span.grows', h('strong', repo.name), h('span.faint', repo.origin || repo.path)),
    );
  // What was ticked before the folder was changed belongs to the hub, too: it is shown, and can be unticked.
  const tickedElsewhere = (repos) =>
    values.repos
      .filter(({ path }) => !repos.some((repo) => repo.path === path))
      .map(({ id, path }) => ({ name: id, path }));
  return [
    h(
      'fieldset.field',
      h('legend', 'Code that belongs to it'),
      loaded(found, ({ repos }) =>
        rowList([...repos, ...tickedElsewhere(repos)].map(repository), 'No repository lies in that folder.'),
      ),
      refusalOf(form, 'repos'),
    ),
    rowsField(form, 'remote_repos', 'Code that lies elsewhere', {
      add: 'Add an address',
      columns: [['url', 'Address of the repository']],
    }),
    h(
      'fieldset.field',
      { key: 'files' },
      h('legend', 'Documents'),
      h('p.faint', missions.find((mission) => mission.id === values.pack)?.materials_examples),
      h(
        'div.actions',
        fileButton('Choose files', (files) => values.files.push(...files), { icon: 'upload' }),
        pickedList(values.files, ({ name }) => name),
      ),
    ),
    rowsField(form, 'knowledge', 'Documents that stay where they are', {
      add: 'Add a file or a folder',
      columns: [
        ['path', 'Full path'],
        ['note', 'What it is'],
      ],
    }),
    rowsField(form, 'environments', 'Where it runs', {
      add: 'Add an environment',
      columns: [
        ['name', 'Name'],
        ['url', 'Address'],
        ['note', 'Note'],
      ],
    }),
  ];
}

function teamStep(form, missions) {
  const { timed = true } = missions.find((mission) => mission.id === form.values.pack) ?? {};
  const hours = ['hours', 'Hours a day', { type: 'number', min: 0, max: 24, step: 'any' }];
  return [
    rowsField(form, 'team', 'Team', {
      add: 'Add a person',
      hint: timed
        ? 'Who works on it, and how many hours a day. The forecast counts with them.'
        : 'Who works on it.',
      blank: { hours: 8 },
      columns: [['name', 'Name', { required: true }], ...(timed ? [hours] : [])],
    }),
    fieldRow(field(form, 'deadline', 'Deadline', { type: 'date' }), h('div')),
    field(form, 'secrets_text', 'Sign-ins that agents need for testing', {
      rows: 2,
      spellcheck: 'false',
      autocomplete: 'off',
      hint: 'Kept in a file that only you can read and that git ignores. The browser does not store them.',
    }),
    field(form, 'git_init', 'Keep the hub’s history with git', { type: 'checkbox' }),
  ];
}

/** `fields` are the answers for which a refusal leads back to the step. */
const WIZARD_STEPS = [
  { name: 'Work', title: 'What kind of work is it?', view: workStep, fields: ['pack', 'business'] },
  {
    name: 'Project',
    title: 'Name the project',
    view: projectStep,
    fields: [
      'name',
      'requirements_text',
      'description',
      'id',
      'code',
      'language',
      'base_dir',
      'hub_name',
      'sections',
    ],
  },
  {
    name: 'Material',
    title: 'What is there already?',
    view: materialStep,
    fields: ['repos', 'remote_repos', 'knowledge', 'environments'],
  },
  {
    name: 'Team',
    title: 'Who works on it, and until when?',
    view: teamStep,
    fields: ['team', 'deadline'],
  },
];

async function uploadTo({ guid }, file) {
  try {
    await post(route`/api/hub/${guid}/files`, await encodedFile(file));
  } catch (error) {
    if (error.status === 413) error.message = `“${file.name}” is too large for a hub.`;
    throw error;
  }
}

/** Hands the chosen documents to the new hub; those that it did not take, each with the reason. */
async function refusedUploads(made, files) {
  const refused = [];
  for (const file of files)
    await uploadTo(made, file).catch(({ message }) => refused.push({ name: file.name, why: message }));
  return refused;
}

/** A document that was named or chosen in the wizard and is not in the hub: it can still be handed over. */
function missingDocument(made, document) {
  const { name, why } = document;
  const upload = async ([file]) => {
    await uploadTo(made, file);
    removeFrom(made.missing, document);
    toast(`${file.name} is taken in`);
  };
  return h(
    'div.row',
    { key: keyOfRow(document) },
    icon('file'),
    h('span.grows.wraps', name, h('span.faint', why)),
    fileButton('Upload it', upload, { icon: 'upload', 'aria-label': `Upload it: ${name}` }),
  );
}

function wizardResult(made) {
  const gitTrouble = made.git_init && made.git_init !== 'initialized' && made.git_init;
  const { missing } = made;
  return [
    emptyState(
      'check',
      `${made.name} is ready`,
      `It lies in ${made.hub}.`,
      made.guid &&
        h(
          'a.button',
          { href: hubUrl(made.guid), 'data-kind': 'primary', mounted: (link) => link.focus() },
          'Open the board',
        ),
    ),
    missing.length > 0 &&
      block(
        {
          title: `${counted(missing.length, 'document is', 'documents are')} missing`,
          hint: 'Pick the files here, or leave them out.',
        },
        rowList(missing.map((document) => missingDocument(made, document))),
      ),
    h(
      'div.stack',
      made.ingested > 0 &&
        note('success', `${counted(made.ingested, 'document was', 'documents were')} taken in.`),
      [
        made.skills_error,
        gitTrouble,
        made.replaced && `Files that were in the way now lie in ${made.replaced}.`,
      ]
        .filter(Boolean)
        .map((text) => note('warning', capital(text))),
    ),
  ];
}

/** Enter ends a line of a list and leads to the next one. It must not make the hub before the list is whole. */
function endLine(event) {
  const { key, ctrlKey, metaKey, target } = event;
  if (key !== 'Enter' || ctrlKey || metaKey || !target.matches('.line input')) return;
  event.preventDefault();
  target.closest('fieldset').lastElementChild.focus();
}

const newWizard = () => ({ step: 0, open: false, made: null });

function wizard(base, missions) {
  const form = keptForm('wizard', {
    pack: (missions.find((mission) => mission.id === 'software') ?? missions[0])?.id ?? '',
    base_dir: base,
    name: '',
    id: '',
    code: '',
    language: '',
    proposed: { id: '', code: '' },
    business: {},
    repos: [],
    remote_repos: [],
    files: [],
    knowledge: [],
    environments: [],
    sections: [],
    team: [],
    git_init: true,
  });
  const progress = keep('wizard', newWizard);
  if (progress.made) return wizardResult(progress.made);
  const turnTo = (step) => {
    progress.step = step;
    focusOn('wizard-title');
  };
  const last = progress.step === WIZARD_STEPS.length - 1;
  const next = async ({ base_dir, proposed, files, ...answers }) => {
    if (!last) {
      turnTo(progress.step + 1);
      return false;
    }
    const sections = answers.sections.map(({ title }, i) => ({
      name: slugOf(title) || `section-${i + 1}`,
      title,
    }));
    try {
      const made = await post('/api/hubs', { base_dir, answers: { ...answers, sections } });
      const notFound = (made.notFound ?? []).map((path) => ({
        name: baseName(path),
        why: `${path} is not there.`,
      }));
      const missing = [...notFound, ...(await refusedUploads(made, files))];
      progress.made = { ...made, name: answers.name, missing };
      forget('form wizard');
      return true;
    } catch (error) {
      const step = WIZARD_STEPS.findIndex(({ fields }) =>
        fields.includes(error.status === 409 ? 'id' : error.reply?.field),
      );
      if (step >= 0) progress.step = step;
      throw error;
    }
  };
  const cancel = () => {
    if (form.unsent) putAside('wizard', openWizard);
    go({ view: '' });
  };
  const { title, view } = WIZARD_STEPS[progress.step];
  return formOf(
    '.wizard.stack',
    form,
    next,
    h(
      'ol.steps',
      WIZARD_STEPS.map(({ name }, i) =>
        h('li', { 'aria-current': i === progress.step && 'step', 'data-done': i < progress.step }, name),
      ),
    ),
    h('h2', { id: 'wizard-title', tabindex: -1, mounted: (heading) => heading.focus() }, title),
    h('div.stack', { key: progress.step, onkeydown: endLine }, view(form, missions)),
    refusalOf(form),
    h(
      'div.actions',
      progress.step ? button('Back', () => turnTo(progress.step - 1)) : button('Cancel', cancel),
      h('span.grows'),
      submitButton(form, last ? 'Create the hub' : 'Continue'),
    ),
  );
}

function hubsPage() {
  document.title = 'Dovrask';
  const newHub = ({ base }) =>
    loaded(served('/api/library', { every: Infinity }), (packs) => wizard(base, missionsOf(packs)));
  return h(
    'div.home',
    h(
      'header.bar',
      h('a.brand', { href: '/' }, h('img', { src: '/assets/icons/mark.svg', alt: '' }), h('h1', 'Dovrask')),
    ),
    lostServerLine(),
    h(
      'main.view',
      { tabindex: -1 },
      sheet(loaded(served('/api/hubs'), address.view === 'new' ? newHub : hubList)),
    ),
  );
}
