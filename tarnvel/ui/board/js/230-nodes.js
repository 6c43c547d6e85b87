// Stories and epics: filing them, planning their cards, and what follows when their request changes.

const changeHierarchy = (action, body) => post('hierarchy', { action, ...body });
const nodeChoice = (node) => [node.key, `${node.key} · ${node.task}`];

/** The request in the person's own words, with files and pasted images. */
function requestFields(form) {
  const { files } = form.values;
  const take = (more) => files.push(...more);
  return [
    field(form, 'text', 'Request', {
      rows: 6,
      placeholder: 'What do you need, and why? Paste screenshots right here.',
      hint: 'Kept word for word. What an agent changes in it is put back.',
      ...takesPastedImages(take),
    }),
    h(
      'div.actions',
      fileButton('Attach files', take),
      pickedList(files, (file) => file.name),
    ),
    refusalOf(form, 'files'),
  ];
}

/** Opens what a dialog has made. The focus goes there too, and not back to the dialog's button. */
function showMade(key, goOn) {
  goOn({ card: key });
  afterDrawing.push(() => isOpenCard({ key }) && focusOn('panel'));
}

/** Makes the hub's first section, unless an earlier try has made it already. */
const firstSection = async (name) => (await post('section', { name })).section;

/** `given` may hold the `type`, the `section` and the `parent`; `made` is told when it is there. */
function newNodeDialog(given = {}, made = () => {}) {
  const tier = hub.hierarchy.find(({ type }) => type === given.type) ?? innerTier();
  const outer = tier === outerTier();
  const parents = (section) => hub.cards.filter((card) => isOuterNode(card) && card.section === section);
  const sections = sectionChoices();
  openDialog({
    title: `New ${tier.label.toLowerCase()}`,
    draft: `node ${tier.type} ${given.section} ${given.parent}`,
    wide: true,
    values: {
      title: '',
      text: '',
      files: [],
      parent: '',
      section: address.section ?? sections[0]?.[0] ?? 'General',
      by: actor(),
      ...given,
    },
    fields: (form) => [
      field(form, 'title', 'Title', { required: true }),
      requestFields(form),
      fieldRow(
        field(
          form,
          'section',
          'Section',
          sections.length
            ? { options: sections, changed: () => (form.values.parent = '') }
            : { required: true },
        ),
        !outer &&
          field(form, 'parent', outerTier().label, {
            options: [['', 'None'], ...parents(form.values.section).map(nodeChoice)],
          }),
      ),
      fieldRow(
        personField(form, 'by', 'Asked for by'),
        field(form, 'key', 'Key', { placeholder: 'The next free one' }),
      ),
    ],
    submit: `Create ${tier.label.toLowerCase()}`,
    async work(values, goOn) {
      const section = sections.length ? values.section : await firstSection(values.section);
      const { key } = await changeHierarchy('node', {
        ...values,
        section,
        type: tier.type,
        files: await encodedFiles(values.files),
      });
      made();
      showMade(key, goOn);
    },
  });
}

const newNodeButton = () =>
  innerTier() &&
  shortButton(`New ${innerTier().label.toLowerCase()}`, () => newNodeDialog(), {
    icon: 'plus',
    title: `New ${innerTier().label.toLowerCase()} (C)`,
  });

/** [id, name] of what a new card may be, the usual one first; "" is a plain card. */
function cardTypeChoices() {
  const types = hub.cardTypes ?? [];
  const usual = types.find(({ leaf }) => leaf);
  const others = types.filter((type) => type !== usual).map(({ id, name }) => [id, name]);
  return [usual ? [usual.id, usual.name] : ['', 'Card'], ...others];
}

/** A single card, for what needs no request of its own. Without a story it lies in its section. */
function newCardDialog() {
  const stories = hub.cards.filter((card) => card.node && !isShadowed(card) && !isOuterNode(card));
  const open = cardOf(address.card);
  const nearest = [open, cardOf(open?.parent)].find((card) => stories.includes(card));
  const types = cardTypeChoices();
  const sections = sectionChoices();
  openDialog({
    title: 'New card',
    draft: 'card',
    values: {
      title: '',
      story: nearest?.key ?? '',
      section: address.section ?? sections[0]?.[0] ?? 'General',
      type: types[0][0],
      hours: '',
    },
    fields: (form) => [
      field(form, 'title', 'Title', { required: true }),
      stories.length > 0 &&
        field(form, 'story', innerTier().label, { options: [['', 'None'], ...stories.map(nodeChoice)] }),
      !form.values.story &&
        field(form, 'section', 'Section', sections.length ? { options: sections } : { required: true }),
      fieldRow(
        types.length > 1 && field(form, 'type', 'Kind', { options: types }),
        isTimed() && field(form, 'hours', 'Estimate in hours', { type: 'number', min: 0, step: 'any' }),
      ),
    ],
    submit: 'Create card',
    async work({ title, story, section, type, hours }, goOn) {
      const cards = [{ title, type, hours: hours ? Number(hours) : undefined }];
      const { created } = story
        ? await changeHierarchy('breakdown', { story, cards })
        : await post('cards', { section: sections.length ? section : await firstSection(section), cards });
      showMade(created[0], goOn);
    },
  });
}

const newCardButton = () =>
  shortButton(
    'New card',
    newCardDialog,
    innerTier() ? { icon: 'card', kind: 'quiet' } : { icon: 'plus', title: 'New card (C)' },
  );

/** Gives a folder of cards the node card that it lacks. */
function promoteDialog(section, story) {
  openDialog({
    title: `Give “${story.title}” a card of its own`,
    text: 'Its cards stay where they are.',
    draft: `promote ${section.name}/${story.id}`,
    wide: true,
    values: { title: story.title, type: innerTier().type, text: '', files: [] },
    fields: (form) => [
      fieldRow(
        field(form, 'title', 'Title', { required: true }),
        field(form, 'type', 'Kind', { options: hub.hierarchy.map(({ type, label }) => [type, label]) }),
      ),
      requestFields(form),
    ],
    submit: 'Create',
    async work(values, goOn) {
      const files = await encodedFiles(values.files);
      const place = { section: section.name, folder: story.id };
      const { key } = await changeHierarchy('promote', { ...values, files, ...place });
      goOn({ card: key });
    },
  });
}

function reparentDialog(card) {
  const parents = hub.cards.filter((node) => node.node && isOuterNode(node) === Boolean(card.node));
  openDialog({
    title: `Put ${card.key} under…`,
    values: { parent: cardOf(card.parent)?.key ?? '', move: true },
    fields: (form) => [
      field(form, 'parent', 'Belongs to', { options: [['', 'Nothing'], ...parents.map(nodeChoice)] }),
      field(form, 'move', 'Move its file along', { type: 'checkbox' }),
    ],
    submit: 'Move',
    work: (values) => changeHierarchy('reparent', { key: card.key, ...values }),
  });
}

function deleteNodeDialog(node) {
  const below = childrenOf(node).length;
  openDialog({
    title: `Delete ${node.key}?`,
    text: `“${node.task}” and its request are deleted.${below ? ' The cards below it stay.' : ''}`,
    submit: 'Delete',
    danger: true,
    async work() {
      // An open panel would ask for the card that is gone.
      const shown = cardOf(address.card)?.key === node.key;
      if (shown) go({ card: '' });
      const goBack = goFromHere();
      try {
        await changeHierarchy('delete', { key: node.key, force: below > 0 });
      } catch (error) {
        if (shown) goBack({ card: node.key });
        throw error;
      }
      toast(`${node.key} is deleted`);
    },
  });
}

function addCardsDialog(node) {
  openDialog({
    title: `Add cards to ${node.key}`,
    text: node.task,
    draft: `cards ${node.key}`,
    wide: true,
    values: { cards: [{}] },
    fields: (form) =>
      rowsField(form, 'cards', 'Cards', {
        add: 'Another card',
        columns: [
          ['title', 'Title', { required: true }],
          isOuterNode(node) && ['story', innerTier().label, { required: true }],
          isTimed() && ['hours', 'Hours', { type: 'number', placeholder: '', min: 0, step: 'any' }],
        ].filter(Boolean),
      }),
    submit: 'Add',
    async work({ cards }) {
      const { created } = await changeHierarchy('breakdown', {
        story: node.key,
        cards: cards.map(plannedCard),
      });
      toast(`${counted(created.length, 'card')} added`);
    },
  });
}

/** A dialog that sets the agent to work on a node; `field` is [name, label] of what the person may add. */
function nodeJobDialog(node, path, body, { field: extra, started = () => {}, ...dialog }) {
  openDialog({
    submit: 'Start',
    draft: `${node.key} ${dialog.title}`,
    ...dialog,
    ready: !extra,
    fields: (form) => [agentNotice(), extra && field(form, ...extra), agentFields(form)],
    async work(values, goOn) {
      await startJob(path, { key: node.key, ...body, ...values });
      started();
      if (address.card !== node.key) goOn({ card: node.key });
    },
  });
}

const proposeDialog = (node) =>
  nodeJobDialog(
    node,
    'breakdown',
    { action: 'propose' },
    {
      title: `Propose cards for ${node.key}`,
      text: 'The agent suggests cards. Nothing is created until you have looked at them.',
      field: ['extra', 'Anything it should know?', { rows: 3 }],
    },
  );

const groundDialog = (node) =>
  nodeJobDialog(
    node,
    'breakdown',
    { action: 'ground' },
    {
      title: `Plan ${node.key} with the agent`,
      text: 'The agent studies the code, asks you what it cannot know, and creates the cards itself.',
    },
  );

const intakeDialog = (node) =>
  nodeJobDialog(
    node,
    'intake',
    {},
    {
      title: `Have ${node.key} read back`,
      text: 'The agent restates the request and drafts its acceptance, so you can see whether it was understood.',
    },
  );

const agentPlanningEntries = (node) => [
  { label: 'Read the request back…', icon: 'agent', run: () => intakeDialog(node) },
  { label: 'Propose cards…', icon: 'agent', run: () => proposeDialog(node) },
  { label: 'Plan and create cards…', icon: 'agent', run: () => groundDialog(node) },
];

function nodeEntries(node) {
  const below = { section: node.section, parent: node.key };
  return [
    isOuterNode(node) && {
      label: `New ${innerTier().label.toLowerCase()}…`,
      icon: 'plus',
      run: () => newNodeDialog(below),
    },
    { label: 'Add cards…', icon: 'plus', run: () => addCardsDialog(node) },
    ...agentPlanningEntries(node),
    ...cardEntries(node),
    { label: 'Delete…', icon: 'trash', danger: true, run: () => deleteNodeDialog(node) },
  ];
}

/** A node has no status of its own: its phase follows from its cards, unless a person parks or ends it. */
function nodeProperties(node) {
  const group = hub.groupOf.get(node.key);
  const form = keptForm(`override ${node.key}`);
  const overrides = served('hierarchy', { every: Infinity }).data?.overrides ?? [];
  const override = overrides.find((name) => sameName(name, node.status)) ?? '';
  const park = (status) =>
    form.send(() => changeHierarchy('override', { key: node.key, status: status || null }));
  return [
    group && property('Phase', null, h('span.plain', phaseBadge(group.phase))),
    property(
      'State',
      'set-state',
      choiceButton(override, [['', 'Follows its cards'], ...overrides], park, {
        id: 'set-state',
        label: 'State',
      }),
      refusalOf(form),
    ),
  ];
}

function nodeChildren(node) {
  const children = childrenOf(node);
  // What is being thought up, or proposed, stands in its place.
  if (!children.length && (isRunning(latestJob('breakdown', node.key)) || isProposed(node))) return null;
  const group = hub.groupOf.get(node.key);
  const stateOf = ({ phase, stats }) => [phaseBadge(phase), h('span.faint', doneText(stats))];
  const row = (card) =>
    h(
      'a.row',
      { key: card.key, href: cardLink(card.key) },
      icon(cardIcon(card)),
      h('span.key', card.key),
      h('span.grows', card.task),
      card.node
        ? hub.groupOf.has(card.key) && stateOf(hub.groupOf.get(card.key))
        : h('span.faint', card.statusName),
    );
  return h(
    'section.part.children',
    h('header', h('h3', 'Cards'), group && progressOf(group.stats)),
    rowList(longList(`below ${node.key}`, children, 38, row), 'Nothing is planned yet.'),
    !awaitsPlanning(node) &&
      h(
        'div.actions',
        button(['Ask the agent', icon('down')], null, {
          icon: 'agent',
          ...opensMenu(() => agentPlanningEntries(node)),
        }),
        button('Add cards', () => addCardsDialog(node), { icon: 'plus' }),
      ),
  );
}

/** Whether cards are proposed for the node, and nobody has decided about them. */
const isProposed = ({ key }) => hub.proposed.includes(key.toUpperCase());

/** It has no cards, and none are being thought up or proposed. */
const awaitsPlanning = (node) =>
  isUnplanned(node) && !isRunning(latestJob('breakdown', node.key)) && !isProposed(node);

const proposalName = ({ key }) => `breakdown ${key.toUpperCase()}`;

/** The proposed cards of the node as the person has changed them; null when there are none. */
function proposalForm(node) {
  const proposal = isProposed(node) && served(route`breakdown?key=${node.key}`).data?.proposal;
  return formAbout(proposal || null, proposalName(node), ({ cards }) => ({ cards: editableCards(cards) }));
}

function breakdownProposal(node) {
  const form = proposalForm(node);
  if (!form) return null;
  const proposal = form.subject;
  const apply = async () => {
    const cards = plannedCards(form.values.cards);
    // What was decided about meanwhile can still be made by hand.
    const { created } = await (form.overtaken
      ? changeHierarchy('breakdown', { story: node.key, cards })
      : post('breakdown', { action: 'apply', key: node.key, cards }));
    toast(`${counted(created.length, 'card')} created`);
  };
  return formOf(
    '.part.proposal',
    form,
    apply,
    h('header', icon('agent'), h('h3', 'Proposed cards')),
    proposal.note && markdown(proposal.note),
    h(
      'div.rows',
      form.values.cards.map((card) => plannedCardRow(card)),
    ),
  );
}

function discardProposalDialog(node) {
  openDialog({
    title: 'Discard these cards?',
    text: `They are not created. The request of ${node.key} stays as it is.`,
    submit: 'Discard',
    danger: true,
    work() {
      proposalForm(node)?.settle();
      return post('breakdown', { action: 'discard', key: node.key });
    },
  });
}

/** What can be done with the proposed cards of the node. */
function proposalFooter(node, form) {
  const { cards } = form.values;
  const chosen = cards.filter((card) => card.chosen);
  const isChanged = contentOf(cards) !== contentOf(editableCards(form.subject.cards));
  const refine = () =>
    nodeJobDialog(
      node,
      'breakdown',
      // The agent knows its own proposal. What she has changed in it, it has to be told.
      { action: 'refine', extra: isChanged ? changedProposal(cards) : '' },
      {
        title: 'Ask for another proposal',
        field: ['text', 'What should be different?', { rows: 3, required: true }],
        started: () => form.settle(),
      },
    );
  if (form.overtaken) {
    const letGo = () => putAside(proposalName(node), () => openCard(node.key));
    return h(
      'footer.decision',
      overtakenNote(
        isProposed(node) ? 'There is another proposal by now' : 'Somebody has decided about these cards',
        plannedText(cards),
        button(isProposed(node) ? 'Show the new one' : 'Discard', letGo, { key: 'go' }),
        submitButton(form, `Create ${counted(chosen.length, 'card')}`, {
          key: 'create',
          form: form.id,
          kind: null,
        }),
      ),
      refusalOf(form),
    );
  }
  return decisionFooter(
    'Nothing is created before you decide.',
    refusalOf(form),
    button('Discard', () => discardProposalDialog(node), { key: 'discard', kind: 'quiet' }),
    button('Ask for changes', refine, { key: 'refine' }),
    submitButton(form, `Create ${counted(chosen.length, 'card')}`, {
      key: 'create',
      form: form.id,
      icon: 'check',
    }),
  );
}

/** The reason on a card that the agent left out. */
const NOT_JUDGED = 'not judged';

function scopeVerdict(node, record) {
  const { verdict } = record;
  const judge = () =>
    nodeJobDialog(
      node,
      route`scope/${node.key}/check`,
      { record: record.file },
      {
        title: 'Check the planned cards',
        text: 'The agent reads each card beside the change and says which no longer fit. It changes nothing.',
      },
    );
  const judged = verdict && !verdict.none;
  const row = ({ key, outdated, why }) =>
    h(
      'a.row',
      { key, href: cardLink(key) },
      h('span.key', key),
      h('span.grows.wraps', cardOf(key)?.task, why !== NOT_JUDGED && h('span.faint', why)),
      outdated
        ? badge('Outdated', 'warning')
        : why === NOT_JUDGED
          ? badge('Not judged')
          : badge('Still fits', 'success'),
    );
  return [
    judged
      ? [verdict.summary && markdown(verdict.summary), rowList(verdict.cards.map(row), 'No card was judged.')]
      : h(
          'p.faint',
          `${counted(record.children.length, 'card was', 'cards were')} planned for the old words. Nobody has checked them yet.`,
        ),
    h('div', button(judged ? 'Check again' : 'Let the agent check them', judge, { icon: 'agent' })),
  ];
}

/** Sentences and list items, however their lines are broken. */
const sentencesOf = (text) =>
  text
    .split(/(?:^|\n)\s*(?:[-*+]|\d+\.) |\n\s*\n|(?<=[.!?])\s/)
    .map((piece) => piece.replace(/\s+/g, ' ').trim())
    .filter(Boolean);

function scopeChange(node) {
  const record = served(route`scope/${node.key}`).data?.record ?? node.scope_record;
  const inner = (section) => section.replace(/^## .*\n*/, '').replace(REQUEST_ORIGIN, '');
  const below = (section) => markdown(inner(section), node.path);
  const onlyIn = (section, other) => {
    const others = new Set(sentencesOf(inner(other)));
    return sentencesOf(inner(section))
      .filter((sentence) => !others.has(sentence))
      .map((sentence) => markdownLine(sentence, node.path));
  };
  const change = ({ heading, before, after }) =>
    h(
      'div.change',
      h('h4', headingText(heading)),
      onlyIn(before, after).map((text) => h('p.removed', h('span', 'Gone'), h('del', text))),
      onlyIn(after, before).map((text) => h('p.added', h('span', 'New'), h('ins', text))),
      h(
        'details',
        h('summary', 'Both versions in full'),
        h('div.versions', h('div', h('h4', 'Before'), below(before)), h('div', h('h4', 'Now'), below(after))),
      ),
    );
  return h(
    'section.part.scope',
    h(
      'header',
      icon('warning'),
      h('h3', 'Changed after it was planned'),
      record && h('span.faint', dotted(record.by, dayText(record.at, hub.today))),
    ),
    record && [record.sections.map(change), scopeVerdict(node, record)],
  );
}

function scopeButtons(node) {
  const keepPlan = async () => {
    await changeHierarchy('scope-keep', { key: node.key });
    toast(`The plan of ${node.key} stays`, { action: openCardAction(node.key) });
    if (isOpenCard(node)) showNextWaiting(node);
  };
  const replan = () =>
    nodeJobDialog(
      node,
      'hierarchy',
      { action: 'scope-replan' },
      {
        title: `Plan ${node.key} anew`,
        text: 'The agent keeps the cards that still fit, changes or drops unstarted ones that do not, and adds what is missing.',
      },
    );
  return [
    button('Keep the plan', keepPlan, { key: 'keep', icon: 'check' }),
    button('Plan anew', replan, { key: 'replan', icon: 'agent', kind: 'primary' }),
  ];
}
