// Files: browsing the hub's material and its repositories, and uploading.

/** [root, label] of every place that can be browsed. */
function fileRoots() {
  return [
    ['sources', 'Uploaded files'],
    ...hub.repos.map((id) => [`repo:${id}`, `Repository ${id}`]),
    ...(knowledge().data?.roots ?? []).map(({ id, root }) => [`dir:${id}`, `Folder ${baseName(root)}`]),
  ];
}

/** The folder `path` of a `root`; `visit({ root, path })` goes to another, `fileRow(file)` draws a file. */
function fileBrowser({ root, path }, visit, fileRow) {
  const steps = path.split('/').filter(Boolean);
  const step = (name, depth) => [
    icon('right'),
    button(name, () => visit({ root, path: steps.slice(0, depth + 1).join('/') }), { kind: 'quiet' }),
  ];
  const folderRow = (folder) =>
    h(
      'button.row',
      { key: folder.path, type: 'button', onclick: () => visit({ root, path: folder.path }) },
      icon('folder'),
      h('span.grows', folder.name),
      icon('right'),
    );
  const none =
    root === 'sources' && !path
      ? 'Nothing was uploaded yet. Requirements, notes and designs belong here.'
      : 'This folder is empty.';
  return h(
    'div.stack',
    h(
      'div.trail',
      control({ root }, 'root', {
        'aria-label': 'Place',
        options: fileRoots(),
        changed: (other) => visit({ root: other, path: '' }),
      }),
      steps.length > 0 &&
        iconButton('up', 'One folder up', () => visit({ root, path: steps.slice(0, -1).join('/') })),
      steps.map(step),
    ),
    loaded(served(route`browse?root=${root}&path=${path}`), ({ dirs, files }) =>
      rowList(
        longList(`files ${root} ${path}`, [...dirs, ...files], 42, (entry) =>
          entry.rel ? fileRow(entry) : folderRow(entry),
        ),
        none,
      ),
    ),
  );
}

/** Lets the person tick files; their `rel`s become the content of the list `picked`. */
function pickMaterial(picked) {
  const place = { root: 'sources', path: '' };
  const ticked = new Set(picked);
  const row = ({ name, rel, bytes }) =>
    h(
      'label.row',
      { key: rel },
      h('input', { type: 'checkbox', checked: ticked.has(rel), onchange: () => toggle(ticked, rel) }),
      h('span.grows', name),
      h('span.faint', sizeText(bytes)),
    );
  openDialog({
    title: 'Material for the agent to read',
    wide: true,
    fields: () => [
      fileBrowser(place, (other) => Object.assign(place, other), row),
      h('div.actions', uploadButton({ uploaded: (rel) => ticked.add(rel) })),
    ],
    submit: () => (ticked.size ? `Use ${counted(ticked.size, 'file')}` : 'Use none'),
    work: () => picked.splice(0, Infinity, ...ticked),
  });
}

const UPLOAD_LANES = [
  ['', 'Knowledge: agents learn from it'],
  ['request', 'A request: agents act on it'],
];

function uploadDialog(files, { dir = '', uploaded }) {
  const exists = (form) => form.refusal?.status === 409;
  const picked = [...files];
  let asked = null;
  openDialog({
    title: `Upload ${files.length === 1 ? files[0].name : counted(files.length, 'file')}`,
    draft: `upload ${[dir, ...files.map(({ name }) => name)]}`,
    values: { lane: '', dir, note: '', kind: '' },
    fields: (form) => [
      field(form, 'lane', 'What is it for?', { options: UPLOAD_LANES }),
      field(form, 'note', form.values.lane ? 'What should be done with it?' : 'What it is', { rows: 2 }),
      fieldRow(
        field(form, 'dir', 'Folder', { placeholder: 'None' }),
        !form.values.lane &&
          field(form, 'kind', 'Kind', { suggestions: SOURCE_KINDS, placeholder: 'By its name' }),
      ),
    ],
    submit(form) {
      // Whoever takes the dialog back is asked again.
      if (!form.busy && !exists(form)) asked = null;
      return exists(form) ? 'Replace it' : 'Upload';
    },
    async work(values) {
      // Words that were typed during an upload can be taken back, and sent with the same files.
      if (!files.length) files.push(...picked);
      const count = files.length;
      // What is stored leaves the list, so that a second try goes on where the first was refused.
      for (; files.length; files.shift()) {
        const place = `${values.dir}/${files[0].name}`;
        const overwrite = asked === place;
        try {
          const replaces = values.lane || values.dir.trim() ? undefined : await copyNamed(files[0].name);
          if (replaces && !overwrite) throw new Refusal('', {}, 409);
          const file = await encodedFile(files[0]);
          const { rel, warning } = await post('files', { ...values, ...file, overwrite, replaces });
          uploaded?.(rel);
          if (warning) toast(`“${files[0].name}” is rather large for a hub.`, { tone: 'warning' });
        } catch (error) {
          asked = error.status === 409 ? place : null;
          if (asked) error.message = `There is a file ${files[0].name} already.`;
          else if (error.status) error.message = `“${files[0].name}” was not stored: ${error.message}`;
          throw error;
        }
      }
      toast(values.lane ? 'The request lies in the agents’ inbox' : `${counted(count, 'file')} uploaded`);
    },
  });
}

const uploadButton = (options = {}) =>
  fileButton('Upload', (files) => uploadDialog(files, options), { icon: 'upload' });

/** One place of the hub's files, as the address names it. */
function filesPage() {
  const place = { root: address.root, path: address.path ?? '' };
  const row = ({ name, rel, kind, bytes }) =>
    h(
      'div.row',
      { key: rel },
      icon('file'),
      h('span.grows', rel.startsWith(STORED_FILES) ? outsideLink(storedFileUrl(rel), name) : name),
      kind !== 'other' && h('span.faint', capital(kind)),
      h('span.size.faint', sizeText(bytes)),
    );
  return sheet(
    h('a.return', { href: linkTo({ root: '', path: '' }) }, icon('left'), 'All material'),
    block(
      { title: 'Files', actions: uploadButton({ dir: place.root === 'sources' ? place.path : '' }) },
      fileBrowser(place, go, row),
    ),
  );
}
