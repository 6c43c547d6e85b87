// The board of a new hub: it carries on from the wizard, with the person's own words.

const FIRST_STEPS = [
  ['You say what you need', 'In your own words. What an agent changes in them is put back.'],
  ['Agents plan and build it', 'They ask you when something is unclear.'],
  ['You accept it or send it back', 'What waits for you always stands on top here.'],
];

const FIRST_BOARD = 'first board';

/** It stays until the person has sent her first words, though the first cards may be there already. */
const showsFirstBoard = () => staysShown(FIRST_BOARD, planForm(), !hub.cards.length);

function firstCardsArrived() {
  const [first] = hub.cards;
  const show = () => forget(FIRST_BOARD);
  return first && arrivedNote(`${first.key} is on the board: ${first.task}`, 'Show the board', show);
}

function firstBoard() {
  const job = latestJob('discover');
  const form = planForm();
  if (proposedPlan() && !form?.unsent) {
    return emptyState(
      'plan',
      'A plan is ready for you',
      'It proposes sections and cards. Nothing is created before you have looked at them.',
      h('a.button', { href: '#view=plan', 'data-kind': 'primary' }, 'Look at the plan'),
    );
  }
  if (!form) return loaded(planning());
  const { values } = form;
  const [single, write] = innerTier()
    ? [
        innerTier().label.toLowerCase(),
        () => newNodeDialog({ text: values.requirement }, () => form.settle()),
      ]
    : ['card', () => newCardDialog()];
  const alone = foundAgents()?.length === 0;
  const fromSetUp = planning().data.requirement?.trim();
  return h(
    'div.scroller.first-board',
    formOf(
      '.stack',
      form,
      startPlan,
      h('h2', 'What shall be built first?'),
      h(
        'p.faint',
        fromSetUp
          ? 'These are your words from the set-up. Change them as you like.'
          : 'Say it in your own words, however rough.',
      ),
      control(values, 'requirement', {
        id: `${form.id}-requirement`,
        rows: 6,
        'aria-label': 'What shall be built first?',
        placeholder: 'Who is it for, what must it do, what matters most?',
      }),
      planArrived(FIRST_BOARD) || firstCardsArrived(),
      values.attachments.length > 0 && h('div.actions', pickedList(values.attachments, baseName)),
      refusalOf(form, 'requirement'),
      refusalOf(form),
      jobProgress(job),
      !isRunning(job) &&
        h(
          'div.actions',
          !alone && submitButton(form, 'Let the agent propose a plan', { icon: 'agent' }),
          button(alone ? `Write a ${single}` : `Write a single ${single} instead`, write, {
            icon: 'plus',
            kind: alone ? 'primary' : null,
          }),
          alone && submitButton(form, LIST_PLAN, { kind: null }),
          h('span.grows'),
          agentNotice(),
        ),
      h(
        'ol.first-steps',
        FIRST_STEPS.map(([title, text], i) =>
          h('li', h('strong', `${i + 1} · ${title}`), h('span.faint', text)),
        ),
      ),
    ),
  );
}
