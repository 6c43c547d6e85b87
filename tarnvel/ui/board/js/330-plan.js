// Planning: from a description to sections and cards, which the person changes before anything is made.

const editableCards = (cards = []) =>
  cards.map((card) => ({ ...card, proposedAs: card.title, chosen: true }));

/** A card of a form as the server takes it. */
function plannedCard({ title, hours, layer, summary, depends, story }) {
  return { title, hours: hours ? Number(hours) : undefined, layer, summary, depends, story };
}

/** The chosen cards. They name each other by title, so what was renamed or left out is followed up. */
function plannedCards(cards, all = cards) {
  const follow = (title) => {
    const needed = all.find((card) => card.proposedAs === title);
    return !needed ? title : needed.chosen ? needed.title : [];
  };
  return cards
    .filter((card) => card.chosen)
    .map((card) => plannedCard({ ...card, depends: card.depends?.flatMap(follow) }));
}

/** A line for each chosen card: "Sell drill bits (2 h): in the shop". */
const plannedText = (cards) =>
  cards
    .filter((card) => card.chosen)
    .map(({ title, hours, summary }) => {
      const size = isTimed() && Number(hours) > 0 ? ` (${hoursText(Number(hours))})` : '';
      return `${title}${size}${summary ? `: ${summary}` : ''}`;
    })
    .join('\n');

/** Tells the agent what the person has made of its proposal. */
function changedProposal(cards) {
  const left = cards.filter((card) => !card.chosen).map((card) => `\n- ${card.title}`);
  return [
    'I have changed your proposal. Go on from these cards:',
    plannedText(cards).replace(/^/gm, '- '),
    left.length > 0 && `I do not want these:${left.join('')}`,
  ]
    .filter(Boolean)
    .join('\n');
}

function plannedCardRow(card, ...actions) {
  const off = !card.chosen;
  return h(
    'div.row.planned',
    { key: keyOfRow(card), 'data-off': off },
    control(card, 'chosen', { type: 'checkbox', 'aria-label': `Create “${card.title}”` }),
    h(
      'div.grows',
      control(card, 'title', {
        rows: 1,
        required: !off,
        'aria-label': 'Title',
        onkeydown: (event) => event.key === 'Enter' && event.preventDefault(),
      }),
      control(card, 'summary', { rows: 1, 'aria-label': 'Summary', placeholder: 'Add a summary' }),
      card.story && badge(card.story, null, 'story'),
    ),
    isTimed() &&
      h(
        'label.hours-field',
        control(card, 'hours', {
          type: 'number',
          min: 0,
          step: 'any',
          'aria-label': 'Hours',
          placeholder: '—',
        }),
        'h',
      ),
    actions,
  );
}

const planning = () => served('discover', WHILE_RUNNING);

function proposedPlan() {
  const proposal = planning().data?.proposal;
  return proposal?.status === 'proposed' ? proposal : null;
}

function plannedSection(sections, section) {
  const moveTo = (card, other) => ({
    label: other.title,
    run() {
      removeFrom(section.cards, card);
      other.cards.push(card);
    },
  });
  const others = sections.filter((other) => other !== section);
  const row = (card) =>
    plannedCardRow(
      card,
      others.length > 0 &&
        moreButton(`Move “${card.title}”`, () => ['Move to', others.map((other) => moveTo(card, other))]),
    );
  const leaveOut = () => {
    const at = sections.indexOf(section);
    removeFrom(sections, section);
    toast(`${section.title} is left out`, {
      tone: 'accent',
      action: { label: 'Take back', run: () => sections.splice(at, 0, section) },
    });
  };
  // A section with another title is another section.
  const retitled = () => delete section.name;
  return h(
    'div.rows.planned-section',
    { key: keyOfRow(section) },
    h(
      'div.row.head',
      control(section, 'title', { required: true, 'aria-label': 'Title of the section', changed: retitled }),
      h('span.faint', counted(section.cards.filter((card) => card.chosen).length, 'card')),
      iconButton('trash', `Leave out ${section.title}`, leaveOut),
    ),
    section.cards.map(row),
  );
}

function discardPlanDialog() {
  openDialog({
    title: 'Discard this plan?',
    text: 'Its cards are not created. Your own words are kept.',
    submit: 'Discard',
    danger: true,
    work() {
      proposedPlanForm()?.settle();
      return post('plan/discard');
    },
  });
}

/** The proposed plan as the person has changed it; null when there is none. */
function proposedPlanForm() {
  const editable = (section) => ({
    ...section,
    title: section.title || section.name,
    cards: editableCards(section.cards),
  });
  return formAbout(proposedPlan(), 'plan', ({ plan }) => ({ sections: plan.sections.map(editable) }));
}

function planEditor(form) {
  const proposal = form.subject;
  const { sections } = form.values;
  const all = sections.flatMap((section) => section.cards);
  const approve = async (values, goOn) => {
    const plan = {
      sections: sections.map(({ name, title, cards }) => ({ name, title, cards: plannedCards(cards, all) })),
    };
    const { created, skipped } = await post('plan/approve', { plan });
    toast(
      dotted(
        `${counted(created.length, 'card')} created`,
        skipped.length && `${skipped.length} existed already`,
      ),
    );
    // It goes on from the server's words, unless there are others by now.
    if (!planForm()?.unsent) forget('form discover');
    goOn({ view: '' });
  };
  const chosen = all.filter((card) => card.chosen);
  const hours = isTimed() && chosen.reduce((sum, card) => sum + (Number(card.hours) || 0), 0);
  return formOf(
    '.decides',
    form,
    approve,
    sheet(
      block(
        { title: 'The proposed plan', hint: 'Rename, untick or move what you like.' },
        proposal.requirement &&
          h('details.asked-for', h('summary', 'What you asked for'), h('p.verbatim', proposal.requirement)),
        proposal.mode === 'seed' && note('accent', FALLBACKS.seed),
        sections.map((section) => plannedSection(sections, section)),
      ),
    ),
    form.overtaken
      ? h('footer.decision', overtakenPlan(form, chosen), refusalOf(form))
      : decisionFooter(
          dotted('Nothing is created before you decide', hours > 0 && hoursText(hours)),
          refusalOf(form),
          button('Discard', discardPlanDialog),
          submitButton(form, `Create ${counted(chosen.length, 'card')}`, { icon: 'check' }),
        ),
  );
}

function overtakenPlan(form, chosen) {
  const letGo = (label) => button(label, () => putAside('plan', () => go({ view: 'plan' })), { key: 'go' });
  // Approving this one would end the other, which nobody has seen.
  if (proposedPlan())
    return overtakenNote('There is another plan by now', plannedText(chosen), letGo('Show the new one'));
  return overtakenNote(
    'Somebody has decided about this plan',
    plannedText(chosen),
    letGo('Discard'),
    submitButton(form, `Create ${counted(chosen.length, 'card')}`, { key: 'create', kind: null }),
  );
}

/** A description, and the material that the agent is to read with it. */
function requirementFields(form, placeholder) {
  const { attachments } = form.values;
  return [
    field(form, 'requirement', 'What is to be done?', { rows: 7, placeholder }),
    h(
      'div.actions',
      button('Add material', () => pickMaterial(attachments), { icon: 'clip' }),
      pickedList(attachments, baseName),
    ),
  ];
}

function addToSectionDialog(section) {
  openDialog({
    title: `Add cards to ${section.title}`,
    text: 'The agent makes cards of your description, and creates them at once.',
    draft: `add to ${section.name}`,
    wide: true,
    values: { requirement: '', attachments: [] },
    fields: (form) => [
      agentNotice(),
      requirementFields(form, 'Describe it, or write a list: one line a card.'),
      agentFields(form),
    ],
    submit: 'Add cards',
    work: (values) => startJob('addcards', { ...values, section: section.name, sectionTitle: section.title }),
  });
}

/** What is to be planned: at first the words of the set-up, then what was typed; null until they have come. */
function planForm() {
  const { data } = planning();
  return (
    data &&
    keptForm('discover', {
      requirement: data.requirement ?? '',
      attachments: [...(data.attachments ?? [])],
      text_only: false,
    })
  );
}

/** What planning is without an agent. */
const LIST_PLAN = 'Make a card of each line';

async function startPlan(values, goOn) {
  // How it was made stands with the proposal.
  await startJob('discover', values, { quiet: true });
  goOn({ view: 'plan' });
}

const PLAN_REQUEST = 'plan request';

/** Beside a request that the person is still writing: what has come meanwhile, and the way there. */
const arrivedNote = (told, label, show) =>
  note(
    'accent',
    h('strong', told),
    h('p', 'What you have written stays, here and under Plan.'),
    h('div.actions', button(label, show)),
  );

const planArrived = (place) =>
  proposedPlan() &&
  arrivedNote('A plan is ready for you', 'Look at the plan', () => {
    forget(place);
    go({ view: 'plan' });
  });

function planRequest(form) {
  return block(
    {
      title: 'Plan the project',
      hint: 'Say what you want. The agent proposes sections and cards, and you decide.',
      actions: agentNotice(),
    },
    planArrived(PLAN_REQUEST),
    formOf(
      '.stack',
      form,
      startPlan,
      requirementFields(form, 'Who is it for, what must it do, what matters most?'),
      foundAgents()?.length > 0 &&
        field(form, 'text_only', 'Plan from these words and files alone, without reading the code', {
          type: 'checkbox',
        }),
      refusalOf(form),
      h(
        'div.actions',
        submitButton(form, foundAgents()?.length === 0 ? LIST_PLAN : 'Propose a plan', { icon: 'plan' }),
        foundAgents()?.length > 0 && agentPicker(),
      ),
    ),
  );
}

function planView() {
  const form = planForm();
  const proposed = proposedPlanForm();
  if (!staysShown(PLAN_REQUEST, form, !proposed)) return planEditor(proposed);
  const job = latestJob('discover');
  const sectionLine = (section) =>
    h(
      'div.row',
      { key: section.name },
      h('span.grows', withoutEmoji(section.title)),
      h('span.faint', counted(section.stats.total, 'card')),
      button('Add cards', () => addToSectionDialog(section), {
        icon: 'plus',
        kind: 'quiet',
        'aria-label': `Add cards to ${section.title}`,
      }),
    );
  return sheet(
    isRunning(job)
      ? block(
          {
            title: 'The agent draws up a plan',
            hint: 'You can leave this page. The plan waits for you on the board.',
          },
          jobProgress(job),
          jobSteps(job, jobDetail(job)),
        )
      : jobProgress(job),
    (!isRunning(job) || form?.unsent) && (form ? planRequest(form) : loaded(planning())),
    hub.sections.length > 0 &&
      block(
        { title: 'Add to one section', hint: 'For a smaller piece of work that needs no new plan.' },
        jobProgress(latestJob('addcards')),
        rowList(hub.sections.map(sectionLine)),
      ),
  );
}
