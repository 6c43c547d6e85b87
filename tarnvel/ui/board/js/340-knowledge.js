// The knowledge base: the material it is made from, building it, and reading its pages.

const KNOWLEDGE_TABS = [
  ['pages', 'Pages', 'book'],
  ['material', 'Material and files', 'folder', 'documents sources upload'],
];
const SOURCE_KINDS = ['docs', 'requirements', 'notes', 'design', 'other'];
const PAGE_STATES = {
  new: ['To review', 'accent'],
  accepted: ['Accepted', 'success'],
  rework: ['To be rewritten', 'warning'],
};

const knowledge = () => served('knowledge', WHILE_RUNNING);

function buildKnowledgeDialog({ status }) {
  const modes = [
    ['incremental', 'Only what is new or changed'],
    ['full', 'Everything, from the start'],
  ];
  const first = status === 'none';
  openDialog({
    title: first ? 'Build the knowledge base' : 'Update the knowledge base',
    text: 'The agent reads your material and the code, and writes the pages that every later agent starts from.',
    values: { mode: first ? 'create' : 'incremental' },
    fields: (form) => [
      agentNotice(),
      !first && field(form, 'mode', 'What it reads', { options: modes }),
      agentFields(form),
    ],
    ready: true,
    submit: 'Start',
    work: (values) => startJob('knowledge', values),
  });
}

function ingestDialog({ conventions }) {
  openDialog({
    title: 'Work the new material in',
    draft: 'ingest',
    values: { note: '', ...Object.fromEntries(conventions.map(({ id, used }) => [id, used])) },
    fields: (form) => [
      agentNotice(),
      field(form, 'note', 'Anything the agent should know about it?', { rows: 3 }),
      conventions.map(({ id }) => field(form, id, `Follow the house rules in ${id}`, { type: 'checkbox' })),
      agentFields(form),
    ],
    submit: 'Start',
    work: (values) =>
      startJob('ingest', {
        pending: true,
        note: values.note,
        exclude: conventions.map(({ id }) => id).filter((id) => !values[id]),
      }),
  });
}

/** The hub's copy of a document that came by its path, under that name. It lies apart from the uploaded files. */
async function copyNamed(name) {
  const { sources } = JSON.parse(await request('knowledge'));
  const rel = `${STORED_FILES}sources/${name}`;
  return sources.some((source) => source.rel === rel && source.exists) ? rel : undefined;
}

function addSourceDialog() {
  const exists = (form) => form.refusal?.status === 409;
  let asked = '';
  openDialog({
    title: 'Add a file or a folder of this machine',
    values: { path: '', kind: 'docs', note: '', both: false },
    fields: (form) => [
      field(form, 'path', 'Its full path', { required: true }),
      exists(form) && field(form, 'both', 'It is another one: keep both', { type: 'checkbox' }),
      fieldRow(field(form, 'kind', 'Kind', { suggestions: SOURCE_KINDS }), field(form, 'note', 'What it is')),
    ],
    submit: (form) => (exists(form) && !form.values.both ? 'Replace it' : 'Add'),
    async work({ both, ...add }) {
      const name = baseName(add.path.trim());
      const replaces = both ? undefined : await copyNamed(name);
      if (replaces && asked !== add.path) {
        asked = add.path;
        throw new Refusal(`There is a file ${name} already.`, { field: 'path' }, 409);
      }
      return post('knowledge/sources', { add: { ...add, replaces } });
    },
  });
}

function removeSourceDialog(name, rel) {
  openDialog({
    title: `Remove ${name}?`,
    text: rel.startsWith(STORED_FILES)
      ? 'The hub’s copy of it is deleted.'
      : 'Agents no longer read it. It stays where it is on the disk.',
    submit: 'Remove',
    danger: true,
    work: () => post('knowledge/sources', { remove: rel }),
  });
}

function waitingMaterial({ pending, init }) {
  const acknowledge = ({ id, path }) =>
    askFor({
      title: `Mark ${baseName(path)} as seen`,
      text: 'It no longer waits to be worked in.',
      label: 'Note',
      field: { required: false },
      submit: 'Mark as seen',
      work: (words) => post('knowledge/ack', { id, note: words }),
    });
  const row = (input) =>
    h(
      'div.row',
      { key: input.id },
      icon('file'),
      h('span.grows', { title: input.path }, baseName(input.path), h('span.faint', input.note)),
      badge(capital(input.why), 'accent'),
      button('Mark as seen', () => acknowledge(input), {
        kind: 'quiet',
        'aria-label': `Mark as seen: ${baseName(input.path)}`,
      }),
    );
  return (
    pending.length > 0 &&
    block(
      {
        title: 'Waiting to be worked in',
        actions: [
          button('Ignore all', () => post('knowledge/ignore'), { kind: 'quiet' }),
          button('Work it in', () => ingestDialog(init), { icon: 'agent' }),
        ],
      },
      rowList(longList('pending', pending, 42, row)),
    )
  );
}

const kindBadge = (kind) => kind && kind !== 'other' && badge(capital(kind));

/** Everything that agents can read: what the person gave, and the code. Folders open in place. */
function materialTab(data) {
  if (address.root) return filesPage();
  const place = (root, picture, name, about) =>
    h(
      'a.row',
      { key: root, href: linkTo({ root, path: '' }) },
      icon(picture),
      h('span.grows', name, about && h('span.faint', about)),
      icon('right'),
    );
  const removeButton = (name, rel) =>
    iconButton('trash', `Remove ${name}`, () => removeSourceDialog(name, rel));
  const folder = ({ id, root, note: words, kind }) =>
    h(
      'div.row',
      { key: id },
      icon('folder'),
      h(
        'span.grows',
        { title: root },
        h('a.title', { href: linkTo({ root: `dir:${id}`, path: '' }) }, baseName(root)),
        h('span.faint', words),
      ),
      kindBadge(kind),
      removeButton(baseName(root), `dir:${id}`),
    );
  const file = ({ rel, note: words, kind, exists }) =>
    h(
      'div.row',
      { key: rel },
      icon('file'),
      h(
        'span.grows',
        { title: rel },
        h(
          'span.title',
          exists && rel.startsWith(STORED_FILES)
            ? outsideLink(storedFileUrl(rel), baseName(rel))
            : baseName(rel),
        ),
        h('span.faint', words),
      ),
      !exists && badge('Missing', 'danger'),
      kindBadge(kind),
      removeButton(baseName(rel), rel),
    );
  const files = data.sources.filter((source) => !source.dir_root);
  const given = [...data.roots.map(folder), ...longList('sources', files, 42, file)];
  return sheet(
    waitingMaterial(data),
    block(
      {
        title: 'Your material',
        hint: 'Requirements, notes, designs: what the agent should know about the project.',
        actions: [uploadButton(), button('Add by path', addSourceDialog, { icon: 'plus' })],
      },
      rowList(given, 'No material yet. Upload what you have, however rough.'),
    ),
    block(
      { title: 'Files', hint: 'Look into the code and into all that was uploaded.' },
      rowList([
        ...hub.repos.map((id) => place(`repo:${id}`, 'folder', id, 'Code')),
        place('sources', 'upload', 'Uploaded files'),
      ]),
    ),
  );
}

const docsFiles = (nodes) => nodes.flatMap((node) => (node.dir ? docsFiles(node.children) : node));

function docsTree(nodes, view, depth = 0) {
  return nodes.flatMap((node) => {
    const style = `--depth: ${depth}`;
    if (node.dir) {
      return [
        h('div.row.faint', { key: node.path, style }, icon('folder'), h('span.grows', baseName(node.path))),
        ...docsTree(node.children, view, depth + 1),
      ];
    }
    const large = node.size > view.oversize;
    return h(
      'a.row',
      { key: node.path, style, href: linkTo({ doc: node.path }), 'aria-current': node.path === view.current },
      icon('file'),
      h('span.grows', { title: node.path }, node.title ?? baseName(node.path)),
      view.pageOf(node.path)?.status === 'new' && badge('New', 'accent'),
      large ? badge(`${sizeText(node.size)}, large`, 'warning') : h('span.faint', sizeText(node.size)),
    );
  });
}

function docsPage(path, page) {
  const view = keep('docs view', () => ({ source: false }));
  const review = (action) => () => post('knowledge/review', { path: page.path, action });
  const rendered = /\.(md|markdown)$/i.test(path);
  return h(
    'article.document.scroller',
    { key: path, tabindex: 0, 'aria-label': path },
    h(
      'header',
      h('span.grows.faint', path),
      page && badge(...(PAGE_STATES[page.status] ?? [page.status])),
      page && page.status !== 'rework' && button('Have it rewritten', review('rework'), { icon: 'back' }),
      page && page.status !== 'accepted' && button('Accept', review('accept'), { icon: 'check' }),
      rendered &&
        button(view.source ? 'Show formatted' : 'Show as text', () => (view.source = !view.source), {
          kind: 'quiet',
        }),
    ),
    loaded(served(route`docs/file?path=${path}`), ({ content }) =>
      rendered && !view.source
        ? markdown(content.replace(/^---\n[^]*?\n---\n/, ''), DOCS_FOLDER + path)
        : h('pre.verbatim', content),
    ),
  );
}

function pagesTab({ init }) {
  return loaded(served('docs'), ({ tree, oversize_hint: oversize }) => {
    const files = docsFiles(tree);
    // A new hub has one page, which only tells agents what to write.
    const unwritten =
      init.status === 'none' && !address.doc && files.every(({ path }) => path === 'README.md');
    if (unwritten || !files.length) {
      return emptyState(
        'book',
        'No pages yet',
        'The knowledge base is what every agent reads before it works. The agent writes it from your material and the code.',
        button('Build knowledge', () => buildKnowledgeDialog(init), { icon: 'agent', kind: 'primary' }),
        files.map(({ path }) => button(`Read ${path}`, () => go({ doc: path }))),
      );
    }
    const pageOf = (path) => init.pages.find((page) => page.path === DOCS_FOLDER + path);
    const current = address.doc ?? (files.find((file) => file.path === 'execution-plan.md') ?? files[0]).path;
    return h(
      'div.reader',
      h(
        'nav.scroller',
        { 'aria-label': 'Pages' },
        longList('docs', docsTree(tree, { current, oversize, pageOf }), 32, (row) => row),
      ),
      docsPage(current, pageOf(current)),
    );
  });
}

function knowledgeView() {
  return loaded(knowledge(), (data) => {
    const { init, pending } = data;
    const progress = jobProgress(latestJob('knowledge'));
    return [
      h(
        'div.toolbar',
        tabs('tab', KNOWLEDGE_TABS),
        pending.length > 0 &&
          h(
            'a',
            { href: linkTo({ tab: 'material' }) },
            badge(`${counted(pending.length, 'document waits', 'documents wait')}`, 'accent'),
          ),
        h('span.grows'),
        init.built?.at && h('span.faint', `Built ${dayText(init.built.at, hub.today)}`),
        button(
          init.status === 'none' ? 'Build knowledge' : 'Update knowledge',
          () => buildKnowledgeDialog(init),
          { icon: 'agent' },
        ),
      ),
      progress && h('div.padded', progress),
      chosenTab('tab', KNOWLEDGE_TABS) === 'material' ? materialTab(data) : pagesTab(data),
    ];
  });
}
