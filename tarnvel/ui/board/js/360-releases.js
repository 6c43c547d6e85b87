// Releases: which cards one holds, its note and its guide, and publishing them.

/** No tag can be this. */
const NEW_RELEASE = '+';
const RELEASE_LANES = [
  ['all', 'Accepted, or in review'],
  ['done', 'Accepted only'],
  ['totest', 'In review only'],
];

const releaseBadge = (status) =>
  status === 'published' ? badge('Published', 'success', 'check') : badge('Draft');
const allReleasesLink = () => h('a.return', { href: linkTo({ release: '' }) }, icon('left'), 'All releases');

/** The cards of a release. `edit` has `tick(row, on)`, and for a saved release `decide(what, row, value)`. */
function releaseRows(rows, edit) {
  const choice = (row, what, value, label, options) =>
    edit?.decide
      ? choiceButton(value, options, (chosen) => edit.decide(what, row, chosen), {
          label: `${label} of ${row.key}`,
          arrow: true,
        })
      : h('span.choice.faint', options.find(([known]) => known === value)?.[1] ?? value);
  const line = (row) =>
    h(
      'div.row.release-row',
      { key: row.key, 'data-off': !row.included },
      edit &&
        h('input', {
          type: 'checkbox',
          checked: row.included,
          'aria-label': `Include ${row.key}`,
          onchange: ({ target }) => edit.tick(row, target.checked),
        }),
      h('span.key', row.key),
      h(
        'span.grows',
        h('a.title', { href: cardLink(row.key) }, row.task),
        h('span.faint', capital((row.included ? row.left_out || row.story : row.exclude_reason) || '')),
      ),
      row.bucket !== 'done' && row.status && !row.left_out && badge(row.status, 'warning'),
      row.included && row.left_out && badge('Stays out', 'warning'),
      choice(row, 'kind', row.change_kind, 'Kind of change', changeKindChoices()),
      choice(row, 'user_facing', row.user_facing, 'Visibility', [
        ['yes', 'Users notice it'],
        ['no', 'Internal'],
      ]),
    );
  return rowList(longList('release rows', rows, 46, line), 'No card was finished in this period.');
}

function undatedRows(rows, add) {
  const line = (row) =>
    h(
      'div.row',
      { key: row.key },
      h('span.key', row.key),
      h('span.grows', row.task),
      button('Add', () => add(row.key), { icon: 'plus', kind: 'quiet', 'aria-label': `Add ${row.key}` }),
    );
  return (
    rows.length > 0 && [
      h('h3', 'Finished, but nobody noted when'),
      rowList(longList('undated', rows, 42, line)),
    ]
  );
}

function newRelease({ period, releases }) {
  // The period ends today, and begins after the last release.
  const form = formAbout(period, 'release', ({ since, until }) => ({
    tag: '',
    title: '',
    deploy_date: '',
    since: since ?? '',
    until: until ?? '',
    lane: 'all',
    named: '',
    ticks: new Map(), // key → whether the person wants the card in
  }));
  const { since, until, lane: lanes, named, ticks } = form.values;
  const keys = named.split(/[\s,]+/).filter(Boolean);
  const scope = { since, until, lane: lanes, keys };
  const preview = served('release/scope', { body: scope, every: POLL_MS.seldom });
  // What is still in review can go along, but only when somebody says so.
  const isIn = ({ key, bucket }) =>
    ticks.get(key) ?? (bucket === 'done' || lanes === 'totest' || keys.length > 0);
  const whyOut = ({ bucket }) => (bucket === 'done' ? '' : 'not accepted yet');
  const write = async ({ tag, title, deploy_date }, goOn) => {
    // The server would write the note of that one again, with the cards that it has.
    if (releases.some((release) => sameName(release.tag, tag)))
      throw new Refusal(`There is a release ${tag.trim()} already.`, { field: 'tag' });
    const { rows } = preview.data ?? (await post('release/scope', scope));
    const exclude = rows.filter((row) => !isIn(row)).map((row) => ({ key: row.key, reason: whyOut(row) }));
    const writing = startJob(route`release/${tag.trim()}/write`, {
      ...scope,
      title,
      deploy_date,
      exclude,
      output: 'release-note',
    });
    const reply = await blaming('tag', writing, ({ message }) => message.includes('release tag'));
    forget('form release');
    goOn({ release: reply.tag }, { replace: true });
  };
  const cards = ({ rows, undated }) => [
    releaseRows(
      rows.map((row) => ({ ...row, included: isIn(row), exclude_reason: whyOut(row) })),
      { tick: ({ key }, on) => ticks.set(key, on) },
    ),
    undatedRows(undated, (added) => {
      for (const row of rows) ticks.set(row.key, isIn(row));
      form.values.named = unique([...rows, { key: added }].map(({ key }) => key)).join(', ');
    }),
  ];
  const count = preview.data?.rows.filter(isIn).length;
  return formOf(
    '.decides',
    form,
    write,
    sheet(
      allReleasesLink(),
      block(
        { title: 'New release' },
        fieldRow(
          field(form, 'tag', 'Version', { required: true, placeholder: 'v1.0' }),
          field(form, 'title', 'Title', { placeholder: 'Optional' }),
          field(form, 'deploy_date', 'Goes live on', { type: 'date' }),
        ),
      ),
      block(
        { title: 'Its cards', hint: 'Work that was finished in this period and is in no release yet.' },
        fieldRow(
          field(form, 'since', 'From', { type: 'date' }),
          field(form, 'until', 'Until', { type: 'date' }),
          field(form, 'lane', 'Cards', { options: RELEASE_LANES }),
          field(form, 'named', 'Only these keys', { placeholder: 'All' }),
        ),
        loaded(preview, cards),
      ),
    ),
    decisionFooter(
      count === undefined
        ? ''
        : `${counted(count, 'card')}. You review the note before anything is published.`,
      refusalOf(form),
      agentPicker(),
      submitButton(form, 'Write the release note', { icon: 'agent' }),
    ),
  );
}

/** A row of the table in which a guide's card lists its chapters. */
const CHAPTER_ROW = /^\| (\S+) \| (new|changed|unchanged) \|/gm;

/** The chapters lie in files beside the card. Whoever accepts the guide has to be able to read them. */
function guideChapters(card) {
  return [...card.body.matchAll(CHAPTER_ROW)].map(([, slug, state]) => {
    const rel = `${STORED_FILES}${card.key.toLowerCase()}/chapters/${slug}.md`;
    return h(
      'section.part.chapter',
      { key: slug },
      h(
        'header',
        h('h3', `Chapter “${slug}”`),
        badge(capital(state), state === 'unchanged' ? null : 'accent'),
      ),
      loaded(served(storedFileUrl(rel), { parse: (text) => ({ text }) }), ({ text }) => markdown(text, rel)),
    );
  });
}

/** Tag → what the server said about sharing the published release; it stays on the screen with the release. */
const shareTrouble = new Map();

/** Those that the note may announce, but that publishing leaves out: in review again, for instance. */
const leftOutRows = (release) => release.rows.filter((row) => row.included && row.left_out);

const leftOutText = ({ key, left_out: reason }) => `${key} (${reason})`;

function publishDialog(release, isNote) {
  const left = isNote ? leftOutRows(release) : [];
  openDialog({
    title: isNote ? `Publish ${release.tag}?` : `Publish the guide of ${release.tag}?`,
    text: isNote
      ? 'Its cards are marked as released, and the release cannot be changed any more.'
      : 'Its chapters take the place of those in the living guide.',
    values: { deploy_date: release.deploy_date ?? hub.today },
    fields:
      isNote &&
      ((form) => [
        left.length > 0 &&
          note(
            'warning',
            h(
              'strong',
              `${counted(left.length, 'card stays', 'cards stay')} out. The note may still announce ${left.length === 1 ? 'it' : 'them'}.`,
            ),
            left.map((row) => h('p', `${row.key} ${row.task} (${row.left_out})`)),
          ),
        field(form, 'deploy_date', 'Goes live on', { type: 'date' }),
      ]),
    ready: !left.length,
    submit: 'Publish',
    async work(values) {
      const { published, push } = await post(
        route`release/${release.tag}/${isNote ? 'publish' : 'publish-guide'}`,
        values,
      );
      shareTrouble.set(release.tag, push);
      toast(published ? 'Published' : 'Nothing new to publish');
    },
  });
}

/** The note or the guide: its draft card, how far it is, and what can be done with it. */
function outputState(release, { id, label, note: about }) {
  const isNote = id === 'release-note';
  const draft = isNote ? release.note : release.guide;
  const job = draft && latestJob('release', draft.key);
  const frozen = isNote && release.status === 'published';
  const published = isNote ? frozen : Boolean(cardOf(draft?.key)?.documentedIn.includes(release.tag));
  const name = withoutEmoji(label).toLowerCase();
  const write = () =>
    openDialog({
      title: `Write the ${name}`,
      text: 'The agent drafts it from the cards of this release. You review it like any other card.',
      fields: (form) => [agentNotice(), agentFields(form)],
      ready: true,
      submit: 'Start',
      work: () => startJob(route`release/${release.tag}/write`, { output: id }),
    });
  const writable = !frozen && !isRunning(job) && (!draft || ['todo', 'revise'].includes(draft.bucket));
  const publishable = !frozen && draft?.bucket === 'done';
  const publish = () => publishDialog(release, isNote);
  return { isNote, name, about, draft, job, published, write, writable, publish, publishable };
}

function releaseOutput(output) {
  const { name, about, draft, job, published, write, writable, publish, publishable } = output;
  const progress = jobProgress(job);
  return h(
    'div.job',
    { key: name, role: 'group', 'aria-label': capital(name) },
    h(
      'div.row',
      icon(draft?.bucket ?? 'draft'),
      h(
        'span.grows',
        h('strong', capital(name)),
        h('span.faint', published ? 'Published' : (draft?.status ?? capital(about))),
      ),
      writable && button(draft ? 'Write again' : 'Write', write, { icon: 'agent', kind: 'quiet' }),
      published && publishable && button('Publish again', publish, { kind: 'quiet' }),
      draft && button('Open', () => openCard(draft.key), { 'aria-label': `Open the ${name}` }),
    ),
    progress && h('div.report', progress),
  );
}

/** The one step that brings the release on. */
function releaseDecision(release, outputs) {
  const [next] = outputs.filter(({ published, job }) => !published && !isRunning(job));
  if (!next || outputs.some(({ job }) => isRunning(job))) return null;
  const { isNote, name, draft, write, publish, publishable } = next;
  if (publishable) {
    const left = isNote ? leftOutRows(release) : [];
    return decisionFooter(
      left.length
        ? `${counted(left.length, 'card stays', 'cards stay')} out: ${left.map(leftOutText).join(', ')}`
        : `You have accepted the ${name}.`,
      button(isNote ? 'Publish' : 'Publish the guide', publish, { icon: 'check', kind: 'primary' }),
    );
  }
  if (draft?.bucket === 'totest') {
    return decisionFooter(
      `The ${name} is written. Read it before it is published.`,
      button('Review', () => openCard(draft.key), { icon: 'totest', kind: 'primary' }),
    );
  }
  return (
    isNote &&
    decisionFooter(
      'The agent writes what changed, from these cards.',
      button(`Write the ${name}`, write, { icon: 'agent', kind: 'primary' }),
    )
  );
}

function savedRelease(release, enabled) {
  const outputs = enabled.filter((output) => output.enabled).map((output) => outputState(release, output));
  const open = release.status !== 'published';
  const change = (changes) => post('release/scope', { tag: release.tag, ...changes });
  const leaveOut = ({ key }) =>
    askFor({
      title: `Leave ${key} out`,
      label: 'Why?',
      field: { required: false },
      submit: 'Leave out',
      work: (reason) => change({ exclude: [{ key, reason }] }),
    });
  const edit = {
    tick: (row, on) => (on ? change({ include: [row.key] }) : leaveOut(row)),
    decide: (what, row, value) => change({ [what]: { [row.key]: value } }),
  };
  const details = () =>
    openDialog({
      title: `Release ${release.tag}`,
      values: { title: release.title, deploy_date: release.deploy_date ?? '' },
      fields: (form) => [
        field(form, 'title', 'Title'),
        field(form, 'deploy_date', 'Goes live on', { type: 'date' }),
      ],
      submit: 'Save',
      work: change,
    });
  const addCard = () =>
    askFor({
      title: 'Add a card',
      label: 'Its key',
      field: { placeholder: hub.work[0] && `Such as ${hub.work[0].key}` },
      submit: 'Add',
      work(typed) {
        const card = cardOf(typed.trim());
        if (!card) throw new Refusal(`There is no card ${typed}.`, { field: 'text' });
        return change({ add: [card.key] });
      },
    });
  const trouble = shareTrouble.get(release.tag);
  const blocks = [
    trouble && note('warning', capital(trouble)),
    block(
      {
        title: release.title,
        hint: dotted(
          release.title !== release.tag && release.tag,
          release.deploy_date
            ? `${open ? 'Goes' : 'Went'} live on ${release.deploy_date}`
            : 'Not scheduled yet',
        ),
        actions: [releaseBadge(release.status), open && button('Edit', details, { icon: 'edit' })],
      },
      rowList(outputs.map(releaseOutput)),
    ),
    block(
      {
        title: counted(release.count, 'card'),
        actions: open && button('Add a card', addCard, { icon: 'plus' }),
      },
      releaseRows(open ? release.rows : release.rows.filter((row) => row.included), open ? edit : null),
      open && undatedRows(release.undated, (key) => change({ add: [key] })),
    ),
  ];
  return [sheet(allReleasesLink(), blocks), releaseDecision(release, outputs)];
}

function releaseHits(words) {
  const hit = ({ tag, title, heading, text }) =>
    h(
      tag ? 'a.row' : 'div.row',
      { href: tag ? linkTo({ release: tag }) : null },
      h(
        'span.grows.wraps',
        h('span', markdownLine(text.replace(/^[-*#\s]+/, ''))),
        h('span.faint', dotted(title, heading && withoutEmoji(heading))),
      ),
    );
  return loaded(served(route`release/search?q=${words}`, { every: POLL_MS.seldom }), ({ hits }) =>
    rowList(hits.map(hit), 'No published note or guide says that.'),
  );
}

function releaseList({ rows }) {
  const search = keep('release search', () => ({ words: '' }));
  const create = button('New release', () => go({ release: NEW_RELEASE }), { icon: 'plus', kind: 'primary' });
  const releases = rows.filter((row) => row.kind === 'release-note');
  if (!releases.length) {
    return emptyState(
      'tag',
      'No releases yet',
      'A release gathers finished cards. The agent writes what changed, you review it and publish.',
      create,
    );
  }
  const line = ({ tag, title, status, deploy_date: date, count }) =>
    h(
      'a.row',
      { key: tag, href: linkTo({ release: tag }) },
      icon('tag'),
      h('span.grows', h('strong', title), h('span.faint', title !== tag && tag)),
      h('span.faint', dotted(counted(count, 'card'), date)),
      releaseBadge(status),
    );
  return sheet(
    block(
      { title: 'Releases', actions: create },
      control(search, 'words', {
        type: 'search',
        'aria-label': 'Search the published notes and the guide',
        placeholder: 'Search the published notes and the guide',
      }),
      search.words.trim() ? releaseHits(search.words.trim()) : rowList(releases.map(line)),
    ),
  );
}

function releasesView() {
  const tag = address.release;
  if (!tag) return loaded(served('release/list'), releaseList);
  // The release itself is read by a POST that changes nothing, which the server refuses for a published one.
  return loaded(served('release'), (index) => {
    if (tag === NEW_RELEASE) return newRelease(index);
    const listed = index.releases.find((release) => release.tag === tag);
    if (listed?.status === 'published') return savedRelease(publishedRelease(listed), index.outputs);
    const saved = served('release/scope', { body: { tag } });
    return saved.data
      ? loaded(saved, (release) => savedRelease(release, index.outputs))
      : sheet(allReleasesLink(), loaded(saved));
  });
}

/** A published release in the form of an open one, from its record and the board's cards. */
function publishedRelease(release) {
  const leftOut = release.exclude.map(({ key }) => key);
  const row = (key) => {
    const card = cardOf(key) ?? { task: 'This card is gone' };
    const decided = release.decisions[key] ?? {};
    return {
      ...card,
      story: hub.storyOf.get(card.key)?.title,
      key,
      included: !leftOut.includes(key),
      change_kind: decided.kind ?? card.changeClass,
      user_facing: decided.user_facing ?? card.userFacing,
    };
  };
  const draftOf = (prefix) => cardOf(`${prefix}-${release.tag}`);
  return { ...release, rows: release.include.map(row), note: draftOf('REL'), guide: draftOf('GUIDE') };
}
