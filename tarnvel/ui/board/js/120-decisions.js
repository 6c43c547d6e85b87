// What a person decides about a card: moving it, accepting it, sending it back, confirming a draft.

/** Key → the status to which a card is on its way. It shows there at once, and back when that is refused. */
let pendingMoves = new Map();

/** Key → ids of the evidence that a move was refused for. */
const wantedEvidence = new Map();

/** The card as its file is at this moment, for a change that builds on it. */
const cardNow = async ({ key }) => JSON.parse(await request(route`card/${key}`));

/** Posts a change of a card. Refusals that the server gives in key names are put into words. */
async function changeCard(key, change) {
  try {
    const reply = await post(route`card/${key}`, change);
    wantedEvidence.delete(key);
    return reply;
  } catch (error) {
    if (error.reply?.missingEvidence) {
      wantedEvidence.set(key, error.reply.missingEvidence);
      openCard(key);
      error.message = `${key} needs its evidence first. What is missing is marked on the card.`;
    } else if (error.reply?.rejected) {
      error.message = 'This value cannot be stored here.';
    }
    throw error;
  }
}

async function moveCard(card, status) {
  if (card.bucket === 'totest' && status.stage === 'done') return acceptDialog(card, { status: status.name });
  if (card.bucket === 'totest' && status.stage === 'revise')
    return sendBackDialog(card, { status: status.name });
  if (isDraft(card) && status.stage === 'todo') return confirmDraftDialog(card, status.name);
  pendingMoves = new Map(pendingMoves).set(card.key, status);
  try {
    // Closing is always an acceptance: that dates the card, and the guard around a running agent leaves it closed.
    const closes = status.stage === 'done' && card.bucket !== 'done';
    await inTurn(card.key, () =>
      changeCard(card.key, { action: closes ? 'accept' : '', set: { status: status.name } }),
    );
  } catch (error) {
    if (!error.reply?.missingEvidence) error.message = `${card.key} stays where it was: ${error.message}`;
    throw error;
  } finally {
    pendingMoves = new Map([...pendingMoves].filter(([key, to]) => key !== card.key || to !== status));
  }
}

const moveEntries = (card) =>
  nextStatuses(card).map((status) => ({
    label: status.name,
    icon: status.stage,
    run: () => moveCard(card, status),
  }));

/** The statuses of a stage that the card may take; all of the stage when none is allowed, so that the server says why. */
function statusesInStage(card, stage) {
  const inStage = (table) => table.filter((status) => status.stage === stage).map((status) => status.name);
  const allowed = inStage(nextStatuses(card));
  return allowed.length ? allowed : inStage(workflowOf(card).statuses);
}

/** `given` may hold the `status`, and from a link of the dashboard site who decides (`by`) and a `note`. */
function verdictDialog(card, action, stage, given, { fields, done, ...dialog }) {
  const choices = statusesInStage(card, stage);
  let noted = '';
  openDialog({
    ...dialog,
    text: card.task,
    values: { status: given.status ?? choices[0], note: given.note ?? '', by: given.by },
    fields:
      (fields || given.by || choices.length > 1) &&
      ((form) => [
        fields?.(form),
        choices.length > 1 && field(form, 'status', 'New status', { options: choices }),
        given.by && field(form, 'by', 'Your name', { required: true }),
      ]),
    async work({ status, note: words, by }) {
      const signed = { note: words, actor: by ?? actor() };
      // The history keeps no note of an acceptance, but it does of a change that changes nothing.
      if (action === 'accept' && words.trim() && words !== noted) {
        await changeCard(card.key, { set: { progress: (await cardNow(card)).progress }, ...signed });
        noted = words;
      }
      await changeCard(card.key, { action, set: { status }, ...signed });
      toast(`${card.key} ${done}`);
    },
  });
}

function acceptDialog(card, given = {}) {
  verdictDialog(card, 'accept', 'done', given, {
    title: `Accept ${card.key}?`,
    submit: 'Accept',
    done: 'is accepted',
    fields: given.note && ((form) => field(form, 'note', 'Your comment', { rows: 3 })),
  });
}

function sendBackDialog(card, given = {}) {
  verdictDialog(card, 'revise', 'revise', given, {
    title: `Send ${card.key} back`,
    draft: `send back ${card.key} ${JSON.stringify(given)}`,
    submit: 'Send back',
    done: 'is sent back',
    fields: (form) =>
      field(form, 'note', 'What has to change?', {
        rows: 4,
        required: true,
        hint: 'Whoever takes the card next reads this first.',
      }),
  });
}

function confirmDraftDialog(card, status) {
  const choices = statusesInStage(card, 'todo');
  openDialog({
    title: `Confirm ${card.key}`,
    text: 'The draft becomes a card that people and agents can take.',
    values: { status: status ?? choices[0], assignee: card.assignee, estimateHours: '' },
    fields: (form) => [
      fieldRow(
        field(form, 'assignee', 'Assignee', { suggestions: hub.people, placeholder: 'Nobody yet' }),
        isTimed() &&
          field(form, 'estimateHours', 'Estimate in hours', { type: 'number', min: 0, step: 'any' }),
      ),
      choices.length > 1 && field(form, 'status', 'Status', { options: choices }),
    ],
    submit: 'Confirm',
    async work(values) {
      await changeCard(card.key, { action: 'confirm', ...values });
      toast(`${card.key} is confirmed`);
    },
  });
}

function handToAgentDialog(card) {
  openDialog({
    title: `Let the agent work on ${card.key}`,
    text: 'It takes the card and hands it over for review. Only a person can accept it.',
    draft: `hand over ${card.key}`,
    values: { message: `Run the implement-ai-card playbook for ${card.key}` },
    fields: (form) => field(form, 'message', 'What the agent is told', { rows: 3, required: true }),
    submit: 'Start',
    work: (values) => startJob('jobs', values),
  });
}

/** A link of the dashboard site asks for a decision. Nothing is sent before the person confirms it. */
function openLinkedDecision() {
  const { card: key, do: decision, by, note: words } = address;
  if (!decision) return;
  go({ do: '', by: '', note: '' }, { replace: true });
  const card = cardOf(key);
  const open = new Map([
    ['accept', acceptDialog],
    ['revise', sendBackDialog],
  ]).get(decision);
  if (!card || !open) return;
  if (card.bucket === 'totest') open(card, { by, note: words });
  else toast(`${card.key} is not in review any more: it is ${card.statusName}.`, { tone: 'accent' });
}
