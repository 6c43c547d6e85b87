// What a person decides about a card: moving it, accepting it, sending it back, confirming a draft.

/** Key → the status to which a card is on its way. It shows there at once, and back when that is refused. */
let pendingMoves = new Map();

/** Key → ids of the evidence that a move was refused for. */
const wantedEvidence = new Map();

/** The card as its file is at this moment, for a change that builds on it. */
const cardNow = async ({ key }) => JSON.parse(await request(route`card/${key}`));

/** Posts a change of a card. Refusals that the server gives in key names are put into words. */
async function changeCard(key, change) {
  const goOn = goFromHere();
  try {
    const reply = await post(route`card/${key}`, change);
    wantedEvidence.delete(key);
    return reply;
  } catch (error) {
    if (error.reply?.missingEvidence) {
      wantedEvidence.set(key, error.reply.missingEvidence);
      // Whoever reads another card by now is not torn away from it.
      if (!address.card) goOn({ card: key });
      error.message = `${key} needs its evidence first. What is missing is marked on the card.`;
    } else if (error.reply?.rejected) {
      error.message = 'This value cannot be stored here.';
    }
    throw error;
  }
}

/**
 * Posts a change that takes the card to `status`, and shows it there at once; the reply. `more()` is asked for the rest
 * of the change when its turn has come.
 */
async function carryMove(card, status, more = () => ({})) {
  pendingMoves = new Map(pendingMoves).set(card.key, status);
  try {
    // Closing is always an acceptance: that dates the card, and the guard around a running agent leaves it closed.
    const closes = status.stage === 'done' && card.bucket !== 'done';
    return await inTurn(card.key, () =>
      changeCard(card.key, { action: closes ? 'accept' : '', set: { status: status.name }, ...more() }),
    );
  } catch (error) {
    if (!error.reply?.missingEvidence) error.message = `${card.key} stays where it was: ${error.message}`;
    throw error;
  } finally {
    pendingMoves = new Map([...pendingMoves].filter(([key, to]) => key !== card.key || to !== status));
  }
}

/** Out of review, a move is the decision about the card. */
function moveCard(card, status) {
  if (card.bucket === 'totest' && status.stage === 'done') return accept(card, { status });
  if (card.bucket === 'totest' && status.stage === 'revise') return openVerdict(card);
  if (isDraft(card) && status.stage === 'todo') return confirmDraftDialog(card, status.name);
  return carryMove(card, status).then((reply) => {
    // What is closed without a review goes out of sight.
    if (status.stage === 'done' && card.bucket !== 'done')
      toast(`${card.key} is in ${status.name}`, { action: returnAction(card, status, reply) });
  });
}

/** Takes a move back. After an end the card has the finish date again that it had before, if any. */
function returnAction(card, status, { applied }, before = () => {}) {
  const run = () => {
    before();
    const finishedOn = applied.finishedOn ? '' : card.finish;
    return changeCard(card.key, {
      set: { status: card.statusName, ...(status.stage === 'done' && { finishedOn }) },
    });
  };
  return mayReturn(card, status) && { label: 'Take back', run };
}

const moveEntries = (card) =>
  nextStatuses(card).map((status) => ({
    label: status.name,
    icon: status.stage,
    run: () => moveCard(card, status),
  }));

/** The statuses of a stage that the card may take; all of the stage when none is allowed, so that the server says why. */
function statusesInStage(card, stage) {
  const inStage = (table) => table.filter((status) => status.stage === stage);
  const allowed = inStage(nextStatuses(card));
  return allowed.length ? allowed : inStage(workflowOf(card).statuses);
}

/**
 * What the person says about a card in review: her words, and markdown links to the images that she has pasted. `by`
 * is whoever decides in a link of the dashboard site.
 */
const verdictOf = (card) => keptForm(verdictName(card), { note: '', images: [], by: '' });
const verdictName = ({ key }) => `verdict ${key.toUpperCase()}`;
const verdictText = ({ note: words, images }) => [words.trim(), ...images].filter(Boolean).join(' ');

/** Takes the person's words out of the review, to be sent. What she writes from now on is for the next time. */
function takeVerdict(card) {
  const { values } = verdictOf(card);
  forget(`form ${verdictName(card)}`);
  return values;
}

/** Gives back words that could not be sent, before those that she may have begun meanwhile. */
function returnVerdict(card, { note: words, images, by }) {
  const { values } = verdictOf(card);
  Object.assign(values, {
    note: unique([words, values.note]).filter(Boolean).join('\n\n'),
    images: unique([...images, ...values.images]),
    by,
  });
}

/** Puts what was written for a review on the card, though that has left review. */
async function keepVerdict(card) {
  const values = takeVerdict(card);
  try {
    await inTurn(card.key, async () => {
      // The server takes words only beside a change: the title stays as it is.
      const { task } = await cardNow(card);
      const by = values.by || actor();
      return changeCard(card.key, { set: { task }, note: verdictText(values), actor: by });
    });
  } catch (error) {
    returnVerdict(card, values);
    throw error;
  }
  toast(`Your words are in the history of ${card.key}`);
}

/** Where a yes takes the card: the closed statuses that may follow, else the next review. */
function acceptTargets(card) {
  const next = nextStatuses(card);
  const closed = next.filter(({ stage }) => stage === 'done');
  const reviews = next.filter(({ stage }) => stage === 'totest');
  return closed.length || !reviews.length ? statusesInStage(card, 'done') : reviews.slice(0, 1);
}

/** Where a no takes it. A workflow without a status for rework goes back to work. */
const sendBackTarget = (card) =>
  nextStatuses(card).find(({ stage }) => stage === 'revise') ??
  nextStatuses(card).find(({ stage }) => ['inprog', 'todo'].includes(stage)) ??
  statusesInStage(card, 'revise')[0];

const mayReturn = (card, from) => {
  const { next } = workflowOf(card);
  return !next?.[from.name] || next[from.name].includes(card.statusName);
};

/** A key that was still pressed, or a second click, must not decide about a card that nobody has seen yet. */
const FIRST_LOOK_MS = 500;
let seenSince = 0;
const isSeen = () => performance.now() - seenSince >= FIRST_LOOK_MS;

/** Whether the person wants to write about a card that is still being loaded. */
let wantsToWrite = false;

function startLooking() {
  seenSince = performance.now();
  if (wantsToWrite) offerFocus(document.getElementById('verdict'));
  wantsToWrite = false;
}

/** Opens the review of a card at the field for the person's words. */
function openVerdict(card) {
  if (isOpenCard(card) && document.getElementById('verdict')) {
    focusOn('verdict');
  } else {
    wantsToWrite = true;
    openCard(card.key);
  }
}

/** Carries out a decision about a card in review, while the next that waits is shown already. */
async function decide(card, status, action, done) {
  // She may come back to it before the page knows where the first decision has taken it.
  if (pendingMoves.has(card.key)) return;
  const values = takeVerdict(card);
  if (isOpenCard(card)) showNextWaiting(card);
  try {
    // An image that she has pasted just before may still be on its way.
    const reply = await carryMove(card, status, () => ({
      action,
      note: verdictText(values),
      actor: values.by || actor(),
    }));
    const reopen = () => {
      returnVerdict(card, values);
      openCard(card.key);
    };
    toast(`${card.key} ${done}`, { action: returnAction(card, status, reply, reopen) });
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    returnVerdict(card, values);
    toast(error, { tone: 'danger', action: openCardAction(card.key) });
  }
}

/** Asks only where there is something to choose, or no way back. */
function accept(card, { status } = {}) {
  const targets = status ? [status] : acceptTargets(card);
  const carry = (target) =>
    decide(
      card,
      target,
      target.stage === 'done' ? 'accept' : '',
      target.stage === 'done' ? 'is accepted' : `is in ${target.name}`,
    );
  const isFinal = (target) => target.stage === 'done' && !mayReturn(card, target);
  if (targets.length === 1 && !isFinal(targets[0])) return carry(targets[0]);
  return openDialog({
    title: `Accept ${card.key}?`,
    text: !targets.some(isFinal) ? card.task : `${card.task} — this cannot be taken back.`,
    values: { status: targets[0]?.name },
    fields:
      targets.length > 1 &&
      ((form) => field(form, 'status', 'New status', { options: targets.map(({ name }) => name) })),
    submit: 'Accept',
    // The dialog closes at once: what the server says is told as it is without one.
    work: ({ status: name }) => void carry(targets.find((target) => target.name === name)),
  });
}

function sendBack(card) {
  const form = verdictOf(card);
  if (verdictText(form.values)) {
    if (!isSeen()) return null;
    const status = sendBackTarget(card);
    return decide(card, status, status.stage === 'revise' ? 'revise' : '', 'is sent back');
  }
  // The first press leads to the field. Only who sends it empty is told why not.
  if (document.activeElement.id === 'verdict')
    form.refusal = new Refusal('Say what has to change. Whoever takes the card next reads this first.', {
      field: 'note',
    });
  return openVerdict(card);
}

function confirmDraftDialog(card, status) {
  const choices = statusesInStage(card, 'todo').map(({ name }) => name);
  openDialog({
    title: `Confirm ${card.key}`,
    text: 'The draft becomes a card that people and agents can take.',
    values: { status: status ?? choices[0], assignee: card.assignee, estimateHours: '' },
    fields: (form) => [
      fieldRow(
        personField(form, 'assignee', 'Assignee'),
        isTimed() &&
          field(form, 'estimateHours', 'Estimate in hours', { type: 'number', min: 0, step: 'any' }),
      ),
      choices.length > 1 && field(form, 'status', 'Status', { options: choices }),
    ],
    submit: 'Confirm',
    async work(values) {
      await changeCard(card.key, { action: 'confirm', ...values });
      toast(`${card.key} is confirmed`, { action: openCardAction(card.key) });
      if (isOpenCard(card)) showNextWaiting(card);
    },
  });
}

/** The playbook is for the agent; the person only adds what it should know. */
function handToAgentDialog(card) {
  openDialog({
    title: `Let the agent work on ${card.key}`,
    text: 'It takes the card and hands it over for review. Only you can accept it.',
    draft: `hand over ${card.key}`,
    values: { words: '' },
    fields: (form) => [agentNotice(), field(form, 'words', 'Anything it should know?', { rows: 3 })],
    submit: 'Start',
    work: ({ words }) => startJob('jobs', cardRequest(card.key, words)),
  });
}

/** What somebody wrote on the dashboard site about a card that is no longer in review: it can still be copied. */
function unusedWordsDialog(title, words) {
  openDialog({
    title,
    text: 'What was written on the dashboards is not sent. Copy what you still need.',
    fields: () => h('div.commands', h('pre.theirs', { tabindex: 0 }, words), copyButton(words, 'the words')),
  });
}

/**
 * A link of the dashboard site fills in what was said there. Nothing is sent before the person decides, not even by
 * the next key: it is typed into the words.
 */
function openLinkedDecision() {
  const { card: key, do: decision, by = '', note: words = '' } = address;
  if (!decision) return;
  go({ do: '', by: '', note: '' }, { replace: true });
  const card = cardOf(key);
  if (card?.bucket !== 'totest') {
    const title = card
      ? `${card.key} is not in review any more: it is ${card.statusName}`
      : `There is no card ${key}`;
    if (words.trim()) unusedWordsDialog(title, words);
    else toast(title, { tone: 'accent' });
    return;
  }
  const { values } = verdictOf(card);
  // She may have begun to write here, too.
  Object.assign(values, {
    note: unique([values.note.trim(), words.trim()]).filter(Boolean).join('\n\n'),
    by,
  });
  openVerdict(card);
}
