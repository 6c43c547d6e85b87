// The card's panel: its request first, then its sections, each edited in place, and its log.

const isRequest = (section) => section.heading.startsWith('📝 Request');
const REQUEST_ORIGIN = /^\*\*By:\*\* (.*?)(?: · \*\*On:\*\* (.*))?(?:\n+|$)/;
const PLACEHOLDER = /^_.*_$/;
const ATTACHED_IMAGE = /^- (\[.*\]\(\S+\.(png|jpe?g|gif|webp)\))$/gim;
const LOG_ENTRY = /^[-*] +_?(\d{4}-\d\d-\d\d) +[—–-] +([^]*?)_?$/;
/** The title, and the quotation that new cards carry for their agents. The panel says both in its own way. */
const CARD_BANNER = /^\s*(# .*\n?)?\s*(> \*\*.*›.*\n?(>.*\n?)*)?/;
/** "status=Done, evidence.pr=12 by ines": the fields that were set, and the rest of the entry. */
const LOGGED_FIELDS = /^((?:evidence\.)?\w+=.*?)( by [^]*)$/;
const LOGGED_MOVE = /^(?:Moved to|Accepted as|Status:) /;
const LOG_SHOWN = 6;

function closeCard() {
  const card = cardOf(address.card);
  go({ card: '' });
  focusOn(`card-${card?.key}`);
}

/** What can be done with any card, besides moving it. */
function cardEntries(card) {
  return [
    !card.node &&
      card.bucket !== 'done' && {
        label: 'Let the agent work on it…',
        icon: 'agent',
        run: () => handToAgentDialog(card),
      },
    !isOuterNode(card) && { label: 'Put under…', icon: 'tree', run: () => reparentDialog(card) },
  ].filter(Boolean);
}

/** "labels=['a', 'b']" is "Labels: a, b". */
function loggedField(pair) {
  const [, name, raw] = pair.match(/^(?:evidence\.)?(\w+)=(.*)/);
  const value = raw.startsWith('[') ? raw.replace(/[[\]']/g, '') : raw;
  return `${FIELD_LABELS[name] ?? capital(name)}${value ? `: ${value}` : ' cleared'}`;
}

/** Newest first: { date, text }. Field names are replaced by their labels; what a person said stays as it is. */
function logEntries(card) {
  const log = card.sections.findLast((section) => !section.writable)?.text ?? '';
  const inWords = (text) =>
    withoutEmoji(text)
      .replace(/ \((live|web) board\)/, '')
      .replace(
        LOGGED_FIELDS,
        (all, fields, rest) =>
          fields
            .split(/, (?=(?:evidence\.)?\w+=)/)
            .map(loggedField)
            .join(', ') + rest,
      )
      .replace(/^ACCEPTED → /, 'Accepted as ')
      .replace(/^→ /, 'Moved to ');
  return log
    .split(/\n(?=[-*] )/)
    .map((entry) => entry.trim())
    .filter(Boolean)
    .reverse()
    .map((entry) => {
      const [, date = '', text = entry.replace(/^[-*] /, '')] = entry.match(LOG_ENTRY) ?? [];
      return { date, text: inWords(text) };
    });
}

function cardLog(card) {
  const entries = logEntries(card);
  const view = keep(`log ${card.key}`, () => ({ all: false }));
  const hidden = view.all ? 0 : entries.length - LOG_SHOWN;
  return (
    entries.length > 0 &&
    h(
      'section.part.log',
      h('header', h('h3', 'History')),
      h(
        'ol',
        entries
          .slice(0, view.all ? undefined : LOG_SHOWN)
          .map(({ date, text }) =>
            h('li', h('span', markdownLine(capital(text), card.path)), h('time', date)),
          ),
      ),
      hidden > 0 && button(`Show ${hidden} earlier`, () => (view.all = true), { kind: 'quiet' }),
    )
  );
}

/** What was said when the card was handed over or sent back. */
function lastWord(card) {
  if (card.node || !['totest', 'revise'].includes(card.bucket)) return null;
  const move = logEntries(card).find(({ text }) => LOGGED_MOVE.test(text));
  const [, to, by, words] =
    move?.text.match(/^Moved to \*\*(.+?)\*\* by (.+?)(?: \([^()]*\))?: ([^]+)/) ?? [];
  if (!words || findStatus(workflowOf(card).statuses, to)?.stage !== card.bucket) return null;
  const back = card.bucket === 'revise';
  return note(
    back ? 'warning' : 'accent',
    h('strong', `${back ? 'Sent back' : 'Handed over'} by ${by}`),
    h('p', markdownLine(words, card.path)),
  );
}

/** Tells what an edit has set off besides itself. */
function afterTextEdit(reply) {
  if (reply.scope?.flagged)
    toast('Saved. Cards were planned for the old words: decide whether they still fit.', { tone: 'warning' });
}

const sectionNamed = ({ sections }, heading) => sections.find((section) => section.heading === heading);

/** Gives the section as it is stored now. */
async function saveSection(card, heading, sha, text) {
  const reply = await post(route`card/${card.key}/sections`, {
    sections: [{ heading, base_sha: sha, text }],
  });
  afterTextEdit(reply);
  return sectionNamed(reply, heading);
}

/** A text area that stores pasted images with the card, and puts their links where the cursor is. */
function textEditor(card, form, label, rows) {
  const id = `${form.id}-text`;
  const paste = async (images) => {
    const { files } = await post(route`card/${card.key}/files`, {
      files: await encodedFiles(images),
      images_only: true,
    });
    const area = document.getElementById(id);
    if (!area) return;
    const links = files.map(({ name, href }) => `![${name}](${href})`).join('\n');
    area.setRangeText(links, area.selectionEnd, area.selectionEnd, 'end');
    form.values.text = area.value;
  };
  return control(form.values, 'text', { id, rows, 'aria-label': label, ...takesPastedImages(paste) });
}

const editors = new Map();

/** Heading → the form of its open editor. */
function editorsOf(card) {
  const key = card.key.toUpperCase();
  if (!editors.has(key)) editors.set(key, new Map());
  return editors.get(key);
}

const isEdited = ({ values }) => values.text !== values.original;
const hasUnsavedText = () =>
  keptForms().some((form) => form.unsent) ||
  [...editors.values()].some((forms) => [...forms.values()].some(isEdited));
const editButtonId = (heading) => `edit-${encodeURIComponent(heading)}`;

function openEditor(card, { heading, text, sha }) {
  const form = new Form({ text, sha, original: text });
  editorsOf(card).set(heading, form);
  focusOn(`${form.id}-text`);
}

function sectionEditor(card, heading, form) {
  const close = () => {
    editorsOf(card).delete(heading);
    // After a slow save the person may be typing elsewhere.
    if (document.getElementById(`${form.id}-text`)?.form.contains(document.activeElement))
      focusOn(editButtonId(heading));
  };
  const save = async ({ text, sha }) => {
    try {
      const saved = await saveSection(card, heading, sha, text);
      // What was typed meanwhile is still to be saved.
      if (form.values.text === text) close();
      else Object.assign(form.values, { sha: saved.sha, original: text, theirs: undefined });
    } catch (error) {
      if (!error.reply?.stale) throw error;
      // The person sees the other version now, so the next save may replace it.
      Object.assign(form.values, {
        sha: error.reply.sha,
        theirs: error.reply.current.replace(/^.*\n*/, '').trimEnd(),
      });
    }
  };
  const { theirs } = form.values;
  const stale = theirs !== undefined;
  const onkeydown = (event) => event.key === 'Escape' && !isEdited(form) && close();
  return formOf(
    '.editor.stack',
    form,
    save,
    stale &&
      note(
        'warning',
        h('strong', 'This section was changed while you were writing.'),
        h('p', 'Nothing is lost. Take over what you want to keep from the current text, then save again.'),
      ),
    h(
      'div.versions',
      { onkeydown },
      stale && h('div', { key: 'theirs' }, h('h4', 'Current text'), h('pre.theirs', { tabindex: 0 }, theirs)),
      h(
        'div',
        { key: 'mine' },
        stale && h('h4', 'Your text'),
        textEditor(card, form, withoutEmoji(heading), 6),
      ),
    ),
    refusalOf(form),
    h(
      'div.actions',
      submitButton(form, stale ? 'Save my text' : 'Save'),
      button('Cancel', close),
      h('span.faint', 'Markdown · paste images · Ctrl+Enter saves'),
    ),
  );
}

function requestText(card, section) {
  const [origin = '', by, on] = section.text.match(REQUEST_ORIGIN) ?? [];
  return [
    markdown(section.text.slice(origin.length).replace(ATTACHED_IMAGE, '\n!$1\n'), card.path),
    by && !PLACEHOLDER.test(by) && h('p.signature', avatar(by), dotted(by, on)),
  ];
}

const TASK_MARK = /^([\s>]*(?:[-*+]|\d+[.)]) +\[)([ xX])(?=\] )/gm;

/** A click on the box of a task list ticks it, unless a box in a code block makes it unclear which one that is. */
function tickBox(card, seen, { target, currentTarget }) {
  const boxes = [...currentTarget.querySelectorAll('.box')];
  const marks = [...seen.text.matchAll(TASK_MARK)];
  const mark = marks[boxes.indexOf(target.closest('.box'))];
  if (!mark || marks.length !== boxes.length) return null;
  const at = mark.index + mark[1].length;
  const unticked = (section) => section?.text.replace(TASK_MARK, '$1 ');
  return inTurn(card.key, async () => {
    // Other boxes may have been ticked since. Any other change is the server's to refuse.
    const now = sectionNamed(await cardNow(card), seen.heading);
    const { heading, text, sha } = unticked(now) === unticked(seen) ? now : seen;
    await saveSection(
      card,
      heading,
      sha,
      text.slice(0, at) + (mark[2] === ' ' ? 'x' : ' ') + text.slice(at + 1),
    );
  });
}

function cardSection(card, section, index) {
  const title = withoutEmoji(section.heading);
  // Of two sections with one heading only the first can be reached.
  const reachable = sectionNamed(card, section.heading) === section || section.gone;
  const editor = reachable && editorsOf(card).get(section.heading);
  const text = () => {
    if (!section.text) return h('p.faint', 'Nothing here yet.');
    if (isRequest(section)) return requestText(card, section);
    return h(
      'div.ticks',
      {
        'data-placeholder': PLACEHOLDER.test(section.text.trim()),
        onclick: (event) => reachable && tickBox(card, section, event),
      },
      markdown(section.text, card.path),
    );
  };
  return h(
    isRequest(section) ? 'section.part.request' : 'section.part',
    { key: reachable ? section.heading : index },
    h(
      'header',
      h('h3', title),
      isRequest(section) &&
        h('span.faint', { title: 'No agent can change these words' }, icon('lock'), 'The author’s own words'),
      reachable &&
        !editor &&
        iconButton('edit', `Edit ${title}`, () => openEditor(card, section), {
          id: editButtonId(section.heading),
        }),
    ),
    editor ? sectionEditor(card, section.heading, editor) : text(),
  );
}

/** The request, and the others. A section that vanished from the file stays while its editor is open. */
function cardSections(card) {
  const present = card.sections.filter((section) => section.writable);
  const gone = [...editorsOf(card).keys()]
    .filter((heading) => !present.some((section) => section.heading === heading))
    .map((heading) => ({ heading, gone: true }));
  const preamble = card.body.split(/^## /m)[0].replace(CARD_BANNER, '').trim();
  const parts = groupBy([...present, ...gone], isRequest);
  const drawn = (request) => parts.get(request)?.map((section, i) => cardSection(card, section, i));
  return {
    request: drawn(true),
    others: [preamble && h('section.part', markdown(preamble, card.path)), drawn(false)],
  };
}

function wholeTextDialog(card) {
  const draft = `text of ${card.key}`;
  if (!keptForm(draft).unsent) forget(`form ${draft}`);
  openDialog({
    title: `The whole text of ${card.key}`,
    draft,
    wide: true,
    values: { text: card.body, original: card.body },
    fields: (form) => textEditor(card, form, 'Text of the card', 18),
    submit: (form) => (form.refusal?.reply.stale ? 'Save all the same' : 'Save'),
    async work(values) {
      // The server takes a whole text without asking what it was made from.
      const { body } = await cardNow(card);
      const added = body.startsWith(values.original) ? body.slice(values.original.length) : null;
      if (added === null) {
        values.original = body;
        throw new Refusal('The card was changed while you were writing. Saving replaces that change.', {
          stale: true,
        });
      }
      afterTextEdit(await changeCard(card.key, { body: values.text.replace(/\n*$/, '\n') + added }));
    },
  });
}

function attachedFile(card, { name, rel, size, image, clean }) {
  const flag = () => post('files/clean', { key: card.key, name, on: !clean });
  return h(
    'div.attachment',
    { key: name },
    outsideLink(
      storedFileUrl(rel),
      image
        ? h('img', { src: storedFileUrl(rel), alt: '', loading: 'lazy' })
        : h('span.emblem', icon('file')),
      h('span', h('strong', name), h('span.faint', sizeText(size))),
    ),
    image &&
      h(
        'label',
        { title: 'Only images that a person has looked at get into a published release note or guide' },
        h('input', {
          type: 'checkbox',
          id: `clean-${rel}`,
          checked: Boolean(clean),
          onchange: flag,
        }),
        clean ? `Safe to publish, says ${clean.by}` : 'Safe to publish',
      ),
  );
}

async function attachFiles(card, files) {
  const encoded = await encodedFiles(files);
  await (card.node
    ? post('hierarchy', { action: 'files', key: card.key, files: encoded })
    : post(route`card/${card.key}/files`, { files: encoded }));
  toast(`${counted(files.length, 'file')} attached to ${card.key}`);
}

function cardFiles(card) {
  const form = keptForm(`files ${card.key}`);
  const attach = (files) => form.send(() => attachFiles(card, files));
  return h(
    'section.part.files',
    h('header', h('h3', 'Files'), fileButton('Attach', attach, { kind: 'quiet', busy: form.busy })),
    refusalOf(form),
    card.files.length
      ? card.files.map((file) => attachedFile(card, file))
      : h('p.faint', 'Attach a file, or paste an image.'),
  );
}

/** Where the eye ends: what is to be decided about this card now. */
function decisionBar(card) {
  const bar = (text, ...buttons) => h('footer.decision', h('span.faint', text), h('div.actions', buttons));
  if (scopeChanged(card)) return bar('Do the planned cards still fit?', scopeButtons(card));
  if (card.node) {
    return (
      awaitsPlanning(card) &&
      bar(
        'Nobody works on it before it has cards.',
        button('Propose cards', () => proposeDialog(card), { icon: 'agent', kind: 'primary' }),
      )
    );
  }
  if (card.bucket === 'totest') {
    return bar(
      'Is this what you asked for?',
      button('Send back', () => sendBackDialog(card), { icon: 'back' }),
      button('Accept', () => acceptDialog(card), { icon: 'check', kind: 'primary' }),
    );
  }
  if (isDraft(card))
    return bar(
      'Nobody works on a draft.',
      button('Confirm', () => confirmDraftDialog(card), { icon: 'check', kind: 'primary' }),
    );
  return (
    ['todo', 'revise'].includes(card.bucket) &&
    bar(
      '',
      button('Let the agent work on it', () => handToAgentDialog(card), { icon: 'agent' }),
    )
  );
}

function cardTrail(card) {
  const parent = cardOf(card.parent);
  const story = hub.storyOf.get(card.key);
  const step = (...content) => [...content, icon('right')];
  return h(
    'div.trail',
    step(h('span', withoutEmoji(sectionOf(card.section)?.title ?? card.section))),
    parent
      ? step(h('a', { href: cardLink(parent.key) }, parent.task))
      : !card.node && story?.id && step(h('span', story.title)),
    h('strong.key', card.key),
  );
}

function cardContent(card) {
  const { request: words, others } = cardSections(card);
  const jobs = ['intake', 'breakdown', 'scope', 'release'].map((table) =>
    jobProgress(latestJob(table, card.key)),
  );
  return [
    h(
      'div.content.scroller',
      h('div.heading', cardHeading(card)),
      h(
        'div.text',
        lastWord(card),
        jobs,
        scopeChanged(card) && scopeChange(card),
        words,
        card.node && breakdownProposal(card),
        others,
        card.type === 'user-guide' && guideChapters(card),
        card.node && nodeChildren(card),
        cardEvidence(card),
        cardFiles(card),
        cardLog(card),
      ),
      cardFields(card),
    ),
    decisionBar(card),
  ];
}

/** What was being written in it can still be copied. */
function missingCard(key) {
  const forms = editorsOf({ key });
  const unsaved = ([heading, { values }]) =>
    h(
      'section.part',
      { key: heading },
      h(
        'header',
        h('h3', `Not saved: ${withoutEmoji(heading)}`),
        copyButton(values.text, 'your text'),
        iconButton('trash', 'Discard your text', () => forms.delete(heading)),
      ),
      h('pre.theirs', values.text),
    );
  return h(
    'div.scroller.padded.stack',
    emptyState('search', `There is no card ${key}`, 'It may have been deleted, or got another key.'),
    [...forms].filter(([, form]) => isEdited(form)).map(unsaved),
  );
}

function cardPanel() {
  const listed = cardOf(address.card);
  const detail = listed && served(route`card/${listed.key}`);
  const card = detail?.data;
  const entries = () => [
    card.node ? nodeEntries(card) : cardEntries(card),
    { label: 'Edit the whole text…', icon: 'edit', run: () => wholeTextDialog(card) },
  ];
  const pasted = takesPastedImages((images) => attachFiles(card, images));
  return h(
    'aside.panel',
    {
      id: 'panel',
      key: address.card,
      tabindex: -1,
      'aria-label': `Card ${address.card}`,
      mounted: (panel) => overlays.length || panel.focus({ preventScroll: true }),
      onpaste: (event) => card && !event.defaultPrevented && pasted.onpaste(event),
    },
    h(
      'header',
      listed ? cardTrail(listed) : h('div.trail'),
      card && moreButton('More actions', entries),
      iconButton('close', 'Close the card', closeCard),
    ),
    listed ? loaded(detail, cardContent) : missingCard(address.card),
  );
}
