// The card's panel: what was asked for, what was done and how to try it; behind folds what its builders need.

const PLACEHOLDER = /^_.*_$/;
const ATTACHED_IMAGE = /^- (\[.*\]\(\S+\.(png|jpe?g|gif|webp)\))$/gim;
/** The title, and the quotation that new cards carry for their agents. The panel says both in its own way. */
const CARD_BANNER = /^\s*(# .*\n?)?\s*(> \*\*.*›.*\n?(>.*\n?)*)?/;

const isRequest = ({ role }) => role === 'request';
/** Nobody has written anything there yet. */
const isUnwritten = ({ template, text }) => template || !text;

function closeCard() {
  const card = cardOf(address.card);
  go({ card: '' });
  focusOn(`card-${card?.key}`);
}

/** The agent takes one card at a time. */
const cardAtWork = () => hubJobs().find((job) => job.table === 'agent' && isRunning(job));

/** What can be done with any card, besides moving it. */
function cardEntries(card) {
  const job = cardAtWork();
  const handOver = job
    ? { label: 'The agent is at work…', icon: 'busy', run: () => showJob(job) }
    : { label: 'Let the agent work on it…', icon: 'agent', run: () => handToAgentDialog(card) };
  return [
    !card.node && card.bucket !== 'done' && handOver,
    !isOuterNode(card) && { label: 'Put under…', icon: 'tree', run: () => reparentDialog(card) },
  ].filter(Boolean);
}

const LOG_KINDS = {
  accepted: ['done', 'Accepted'],
  sentBack: ['revise', 'Sent back'],
  handedOver: ['totest', 'Handed over'],
  started: ['inprog', 'Started'],
  reopened: ['warning', 'An agent had closed it: reopened'],
};

/** What happened, in a few words; what was said with it stands apart. */
function logLead(card, { kind, status, fields = [], words }) {
  if (kind === 'moved' && status) return `Moved to ${status}`;
  // `keepVerdict` sends the title along as it is.
  if (words && fields.length === 1 && fields[0][0] === 'task') return 'Remark';
  const nameOf = (name) => {
    const [, proof] = name.match(/^evidence\.(.*)/) ?? [];
    const described = (proof ? card.evidenceManifest : card.fieldsManifest)?.find(
      ({ id }) => id === (proof ?? name),
    );
    return described?.label ?? FIELD_LABELS[name] ?? capital(proof ?? name);
  };
  const changes = fields.map(([name, value]) => `${nameOf(name)}${value ? `: ${value}` : ' cleared'}`);
  return dotted(LOG_KINDS[kind]?.[1], changes.join(', '));
}

function cardLog(card) {
  const entry = (one) => {
    const lead = logLead(card, one);
    return h(
      'li',
      icon(LOG_KINDS[one.kind]?.[0] ?? 'dot'),
      h(
        'div',
        lead && h('span', h('strong', lead), one.by && ` by ${one.by}`),
        one.words && h(lead ? 'p' : 'span', markdownLine(capital(one.words), card.path)),
      ),
      h('time', dayText(one.date, hub.today)),
    );
  };
  return h('ol.log', card.log.map(entry));
}

/** The file holds both versions, and their words stand where others belong. */
const unfinishedMerge = ({ unchosen, path }) =>
  unchosen &&
  note(
    'danger',
    h('strong', `${capital(unchosen)}.`),
    h('p', `Until that is mended in ${path}, nothing can be changed here.`),
  );

/** Why the card came back, for whoever takes it next. */
function whySentBack(card) {
  const last =
    card.bucket === 'revise' && !card.unchosen && card.log?.find(({ kind }) => kind === 'sentBack');
  return (
    last &&
    last.words &&
    note(
      'warning',
      h('strong', dotted(`Sent back by ${last.by}`, dayText(last.date, hub.today))),
      h('p', markdownLine(last.words, card.path)),
    )
  );
}

/** A part that is folded on all cards until the person opens it, or while `open` says so. */
function foldedPart(name, title, aside, { open: held = false, content }) {
  const open = held || preference(`part ${name}`) === 'open';
  return h(
    'section.folded',
    { key: name },
    h(
      'button.fold',
      {
        type: 'button',
        'aria-expanded': open,
        onclick: () => prefer(`part ${name}`, open ? '' : 'open'),
      },
      icon(open ? 'down' : 'right'),
      h('h3', title),
      h('span.faint', aside),
    ),
    open && h('div.inside', content()),
  );
}

/** `words` replaces the section's heading, `aside` says more beside it, `lead` stands before its text. */
function cardSection(card, section, { words, aside, lead } = {}) {
  const title = headingText(section.heading);
  // Of two sections with one heading only the first can be reached.
  const reachable = sectionNamed(card, section.heading) === section || section.gone;
  const editor = reachable && editorsOf(card).get(section.heading);
  const text = () =>
    h(
      'div.ticks',
      {
        'data-placeholder': PLACEHOLDER.test(section.text.trim()),
        onclick: (event) => reachable && tickBox(card, section, event),
        onkeydown: (event) => event.key === ' ' && event.target.closest('.box')?.click(),
        drawn: (element) => reachable && offerBoxes(element),
      },
      markdown(section.text, card.path),
    );
  return h(
    'section.part',
    { key: reachable ? section.heading : card.sections.indexOf(section) },
    h(
      'header',
      h('h3', words || title),
      reachable &&
        !editor &&
        iconButton('edit', `Edit ${title}`, () => openEditor(card, section), {
          id: editButtonId(section.heading),
        }),
      aside && h('span.faint', aside),
    ),
    lead,
    editor ? sectionEditor(card, section.heading, editor) : section.text && text(),
  );
}

/** The words that the card answers to: its own request, else that of the story above it. */
function askedFor(card) {
  const own = card.sections.find(isRequest);
  const editor = own && editorsOf(card).get(own.heading);
  const asked = card.request;
  if (!asked && !editor) return null;
  const isOwn = !asked || sameName(asked.key, card.key);
  const who = !asked?.by ? 'Asked for' : isSelf(asked.by) ? 'You asked' : `${asked.by} asked`;
  return h(
    'section.part.request',
    { key: 'request' },
    h(
      'header',
      h('h3', who),
      isOwn &&
        !editor &&
        iconButton('edit', 'Edit Request', () => openEditor(card, own), { id: editButtonId(own.heading) }),
      h(
        'span.faint',
        { title: 'What an agent changes in these words is put back' },
        icon('lock'),
        isOwn ? 'Kept word for word' : h('a', { href: cardLink(asked.key) }, asked.title),
        asked?.on && ` · ${dayText(asked.on, hub.today)}`,
      ),
    ),
    isOwn && editor
      ? sectionEditor(card, own.heading, editor)
      : markdown(asked.text.replace(ATTACHED_IMAGE, '\n!$1\n'), asked.path),
  );
}

/** "0 of 3 ticked" */
function tickedText({ text }) {
  const marks = [...text.matchAll(TASK_MARK)];
  return marks.length > 0 && `${marks.filter(([, , mark]) => mark !== ' ').length} of ${marks.length} ticked`;
}

/** What whoever built it says about the finished card; `summary` is the section that tells what it does. */
function whatWasDone(card, summary) {
  const { words } = card.log?.find(({ kind }) => kind === 'handedOver') ?? {};
  const told = {
    words: 'What was done',
    aside: dotted(card.by, dayText(card.since, hub.today), card.spent > 0 && hoursText(card.spent)),
    lead: words && h('p.lead', '“', markdownLine(capital(words), card.path), '”'),
  };
  if (summary) return cardSection(card, summary, told);
  return (
    words &&
    h(
      'section.part',
      { key: 'done' },
      h('header', h('h3', told.words), h('span.faint', told.aside)),
      told.lead,
    )
  );
}

/** What was done, how to try it, the rest; then what is for builders, folded, and what nobody has written. */
function cardSections(card) {
  const isOpen = ({ heading }) => editorsOf(card).has(heading);
  const writable = card.sections.filter((section) => section.writable);
  const [unwritten, written] = [true, false].map((which) =>
    writable.filter((section) => (isUnwritten(section) && !isOpen(section)) === which),
  );
  const gone = [...editorsOf(card).keys()]
    .filter((heading) => !sectionNamed(card, heading))
    .map((heading) => ({ heading, text: '', gone: true }));
  const reviewed = card.bucket === 'totest' && !card.node;
  const withRole = (wanted) => written.filter(({ role = '' }) => role === wanted);
  const drawn = (wanted, words) =>
    withRole(wanted).map((section, i) =>
      cardSection(card, section, { words: i === 0 && words, aside: tickedText(section) }),
    );
  const technical = withRole('technical');
  const preamble = card.body.split(/^## /m)[0].replace(CARD_BANNER, '').trim();
  const write = (section) =>
    h(
      'button',
      {
        type: 'button',
        id: editButtonId(section.heading),
        onclick: () => openEditor(card, { ...section, text: '' }),
      },
      headingText(section.heading).toLowerCase(),
    );
  return [
    preamble && h('section.part', { key: 'preamble' }, markdown(preamble, card.path)),
    reviewed ? whatWasDone(card, withRole('summary')[0]) : drawn('summary'),
    drawn('reading'),
    drawn('acceptance', reviewed && 'Try it'),
    drawn(''),
    technical.length > 0 &&
      foldedPart('technical', 'Technical details', 'for the people who build it', {
        open: technical.some(isOpen),
        content: () => drawn('technical'),
      }),
    gone.map((section) => cardSection(card, section)),
    unwritten.length > 0 &&
      h(
        'p.unwritten',
        { key: 'unwritten' },
        'Not written yet: ',
        unwritten.map((section, i) => [i > 0 && ', ', write(section)]),
      ),
  ];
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

/** Gives the files as they are stored. */
async function attachFiles(card, files) {
  const encoded = await encodedFiles(files);
  const reply = await (card.node
    ? post('hierarchy', { action: 'files', key: card.key, files: encoded })
    : post(route`card/${card.key}/files`, { files: encoded }));
  toast(`${counted(files.length, 'file')} attached to ${card.key}`);
  return reply.files;
}

function attachButton(card, options) {
  const form = keptForm(`files ${card.key}`);
  const attach = (files) => form.send(() => attachFiles(card, files));
  return [
    fileButton('Attach a file', attach, { kind: 'quiet', busy: form.busy, ...options }),
    refusalOf(form),
  ];
}

const cardFiles = (card) =>
  card.files.length > 0 &&
  h(
    'section.part.files',
    { key: 'files' },
    h('header', h('h3', 'Files'), attachButton(card)),
    card.files.map((file) => attachedFile(card, file)),
  );

/** Why there is nothing to decide in a review of the card any more; "" while there is. */
function verdictOvertaken(card) {
  if (!cardOf(card.key)) return `There is no card ${card.key} any more`;
  return card.bucket === 'totest' ? '' : `${card.key} is no longer in review: it is ${card.statusName}`;
}

/** The review: her words if there are any, and the one decision. */
function verdictFooter(card) {
  const form = verdictOf(card);
  const overtaken = verdictOvertaken(card);
  const [target] = acceptTargets(card);
  const more = waitingCards().some(({ key }) => key !== card.key);
  const closes = !target || target.stage === 'done';
  const sendOnKeys = (event) => {
    if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey)) return null;
    event.preventDefault();
    return overtaken ? null : sendBack(card);
  };
  const refusal = refusalOf(form, 'note');
  const { images } = form.values;
  const leaveOut = (image) => {
    removeFrom(images, image);
    const [, name] = image.match(/^!\[(.*)\]/);
    return post(route`card/${card.key}/files`, { remove: name });
  };
  const paste = (pasted) =>
    inTurn(card.key, async () => {
      form.values.images.push(...(await storedImages(card, pasted)));
      form.refusal = null;
    });
  return h(
    'footer.decision.verdict',
    { key: card.key, mounted: startLooking },
    images.length > 0 &&
      h(
        'div.actions.pasted',
        images.map((image) =>
          h(
            'span.chip',
            { key: image },
            markdownLine(image, card.path),
            iconButton('close', 'Leave this image out', () => leaveOut(image)),
          ),
        ),
      ),
    control(form.values, 'note', {
      id: 'verdict',
      rows: 1,
      'aria-label': 'Your words',
      'aria-invalid': refusal ? true : null,
      placeholder: 'Something to change? Write it here, or paste a screenshot.',
      onkeydown: sendOnKeys,
      changed: () => (form.refusal = null),
      ...takesPastedImages(paste),
    }),
    refusal,
    overtaken &&
      overtakenNote(
        overtaken,
        verdictText(form.values),
        cardOf(card.key) && button('Put it on the card', () => keepVerdict(card), { icon: 'file' }),
        button('Discard', () => putAside(verdictName(card), () => openCard(card.key)), { kind: 'quiet' }),
      ),
    !overtaken &&
      h(
        'div.actions',
        form.values.by
          ? h('label.line.faint', 'Signed by', control(form.values, 'by', { 'aria-label': 'Your name' }))
          : h('span.faint', closes ? 'Is this what you asked for?' : `After you it goes to ${target.name}.`),
        h('span.grows'),
        button(['Send back', keyCap('R')], () => sendBack(card), { icon: 'back' }),
        button(
          [closes ? (more ? 'Accept, next' : 'Accept') : `On to ${target.name}`, keyCap('A')],
          () => isSeen() && accept(card),
          { id: 'accept', icon: 'check', kind: 'primary' },
        ),
      ),
  );
}

/** Where the eye ends: what is to be decided about this card now. Each button has a key: none turns into another one. */
function decisionBar(card) {
  const isGone = !cardOf(card.key);
  if (!card.node && ((card.bucket === 'totest' && !isGone) || verdictOf(card).unsent))
    return verdictFooter(card);
  if (isGone) return h('footer.decision', overtakenNote(verdictOvertaken(card), editedText(card)));
  const proposal = card.node && proposalForm(card);
  if (proposal) return proposalFooter(card, proposal);
  if (scopeChanged(card)) return decisionFooter('Do the planned cards still fit?', scopeButtons(card));
  if (card.node) {
    return (
      awaitsPlanning(card) &&
      decisionFooter(
        'Nobody works on it before it has cards.',
        button('Add cards', () => addCardsDialog(card), { key: 'add', icon: 'plus' }),
        button('Let the agent propose them', () => proposeDialog(card), {
          key: 'propose',
          icon: 'agent',
          kind: 'primary',
        }),
      )
    );
  }
  const job = workOn(card.key);
  if (!job && isDraft(card))
    return decisionFooter(
      'Nobody works on a draft.',
      button('Confirm', () => confirmDraftDialog(card), { key: 'confirm', icon: 'check', kind: 'primary' }),
    );
  if (job) {
    const question = questionOf(job);
    return decisionFooter(
      question ? 'The agent needs an answer to go on.' : 'The agent works on it.',
      button(workMark(job), question?.run ?? (() => showJob(job)), { key: 'work' }),
    );
  }
  const last = latestJob('agent', card.key);
  const failed = last?.status === 'failed';
  // It may have ended without handing the card over.
  const stopped = failed || (last && card.bucket === 'inprog');
  const mayStart = ['todo', 'revise', stopped && 'inprog'].includes(card.bucket);
  const other = mayStart && cardAtWork();
  if (other)
    return decisionFooter(
      `The agent takes one card at a time. Now: ${jobTitle(other)}`,
      button('Show it', () => showJob(other), { key: 'other' }),
    );
  return (
    mayStart &&
    decisionFooter(
      failed ? 'The agent could not finish it.' : stopped ? 'The agent has stopped working on it.' : '',
      stopped && button(failed ? 'See why' : 'See its report', () => showJob(last), { key: 'why' }),
      button('Let the agent work on it', () => handToAgentDialog(card), { key: 'start', icon: 'agent' }),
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

/** "2 of 5 waiting", with the way to those before and after it. */
function waitingSteps(card) {
  const items = waitingCards();
  const at = items.findIndex(({ key }) => key === card.key);
  return (
    at >= 0 &&
    items.length > 1 &&
    h(
      'span.steps-through',
      h('span.faint', `${at + 1} of ${items.length} waiting`),
      iconButton('left', 'The one before (←)', () => stepWaiting(-1)),
      iconButton('right', 'The next one (→)', () => stepWaiting(1)),
    )
  );
}

function cardContent(card) {
  const jobs = ['intake', 'breakdown', 'scope', 'release'].map((table) =>
    jobProgress(latestJob(table, card.key)),
  );
  const history = card.log?.length ?? 0;
  return [
    h(
      'div.content.scroller',
      h('div.heading', cardHeading(card)),
      h(
        'div.text',
        unfinishedMerge(card),
        whySentBack(card),
        scopeChanged(card) && scopeChange(card),
        askedFor(card),
        jobs,
        card.node && breakdownProposal(card),
        card.node && nodeChildren(card),
        cardSections(card),
        card.type === 'user-guide' && guideChapters(card),
        cardEvidence(card),
        cardFiles(card),
        foldedPart(
          'history',
          card.files.length ? 'History' : 'History and files',
          dotted(history > 0 && counted(history, 'entry', 'entries'), !card.files.length && 'no files'),
          {
            content: () => [history > 0 && cardLog(card), !card.files.length && h('div', attachButton(card))],
          },
        ),
      ),
      cardFields(card),
    ),
    decisionBar(card),
  ];
}

const missingCard = (key) =>
  emptyState('search', `There is no card ${key}`, 'It may have been deleted, or got another key.');

/** Key → what the server has told about the open card, and about others whose panels hold unsent words. */
const knownDetails = new Map();

/** The answer about the open card. It outlasts a card that is gone while the person has written something about it. */
function openDetail() {
  const key = address.card.toUpperCase();
  const listed = cardOf(key);
  for (const known of knownDetails.keys())
    if (!(known === key && listed) && !holdsWords(known)) knownDetails.delete(known);
  if (listed) knownDetails.set(key, served(route`card/${listed.key}/panel`));
  return knownDetails.get(key);
}

function cardPanel() {
  const detail = openDetail();
  const card = detail?.data;
  const isThere = Boolean(cardOf(address.card));
  const listed = cardOf(address.card) ?? card;
  const entries = () => [
    !card.node && nextStatuses(card).length > 0 && ['Move to', ...moveEntries(card), 'More'],
    card.node ? nodeEntries(card) : cardEntries(card),
    { label: 'Edit the whole text…', icon: 'edit', run: () => wholeTextDialog(card) },
  ];
  const pasted = takesPastedImages((images) => attachFiles(card, images));
  return panelFrame(
    {
      key: address.card,
      label: `Card ${address.card}`,
      inert: Boolean(address.ask),
      trail: listed ? cardTrail(listed) : h('div.trail'),
      actions: [listed && waitingSteps(listed), card && moreButton('More actions', entries, { key: 'more' })],
      close: closeCard,
      closeLabel: 'Close the card',
      mounted: (panel) => overlays.length || offerFocus(panel, { preventScroll: true }),
      onpaste: (event) => card && !event.defaultPrevented && pasted.onpaste(event),
    },
    isThere ? loaded(detail, cardContent) : card ? cardContent(card) : missingCard(address.card),
  );
}
