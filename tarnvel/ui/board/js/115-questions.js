// What the agent asks the person: a line in the top bar, and the panel in which it is answered.

const LONGEST_ANSWER = 2000;

const wordsIn = (value) => (['string', 'number'].includes(typeof value) ? String(value).trim() : '');
const listIn = (value) => (Array.isArray(value) ? value : []);

/** Whatever an agent has sent (options that are texts, or none; only a header), one form is drawn. */
function plainQuestion(sent) {
  const option = (given) => ({
    label: wordsIn(given?.label ?? given),
    description: wordsIn(given?.description),
  });
  const [question, header] = [wordsIn(sent?.question), wordsIn(sent?.header)];
  return {
    key: sent?.question || '',
    question: question || header || 'What shall the agent do?',
    header: question && header,
    options: listIn(sent?.options)
      .map(option)
      .filter(({ label }) => label),
    several: Boolean(sent?.multiSelect),
  };
}

/** What a job or the chat asks, as its poll has told it: in a list, which may be empty. */
function askedBy(path, about, { question } = {}) {
  if (!question?.id) return [];
  const id = `${path} ${question.id}`;
  const questions = listIn(question.questions).map(plainQuestion);
  if (!questions.length) questions.push(plainQuestion());
  return [{ ...question, ...about, id, sentId: question.id, path, questions, run: () => go({ ask: id }) }];
}

/** All that can still be answered, the most pressing first. */
function allQuestions() {
  const ofJob = (job) =>
    askedBy(JOB_PATHS[job.table](job), { key: job.key, from: jobTitle(job) }, jobDetail(job));
  const chat = currentChat();
  return [
    ...hubJobs()
      .filter((job) => job.asks)
      .flatMap(ofJob),
    ...(chat ? askedBy(route`chat/${chat.id}`, { from: 'Chat' }, chat) : []),
  ].sort((a, b) => Boolean(a.expired) - Boolean(b.expired) || (a.deadline < b.deadline ? -1 : 1));
}

const LEFT = 'left-questions';
const LEFT_KEPT = 20;
const leftQuestions = () => preference(LEFT).split('\n');

/** Those that wait for the person: without the late ones that she has left. They stay with their jobs. */
const openQuestions = () =>
  allQuestions().filter(({ id, expired }) => !expired || !leftQuestions().includes(id));

function leaveQuestion({ id }) {
  prefer(LEFT, [...leftQuestions(), id].slice(-LEFT_KEPT).join('\n'));
  closeQuestion();
}

const timeLeft = ({ deadline, expired }) =>
  expired ? 'late answers count too' : `${durationText(Date.parse(deadline) / 1000 - secondsNow())} left`;

/** The card beneath it is as it was: she goes on writing where she stopped. */
function closeQuestion() {
  const { ask } = address;
  // Nothing else leads back to what was written for a question that has closed.
  if (kept.get(`form question ${ask}`)?.overtaken) putAside(`question ${ask}`, () => go({ ask }));
  go({ ask: '' });
  focusOn(askedFrom);
}

/** The element that had the focus before the question was opened. */
let askedFrom = '';
addEventListener('focusin', ({ target }) => {
  if (!target.closest('#question, .bar, dialog')) askedFrom = target.id;
});

/** What the agent asks, else what it does: one line, always in the same place. */
function agentLine() {
  const questions = openQuestions();
  const [question] = questions;
  // One that nobody answered in time presses nobody. It stays in the inbox and with its job.
  if (question && !question.expired) {
    return h(
      'button.running.asks',
      {
        id: 'agent-line',
        type: 'button',
        onclick: question.run,
        'aria-expanded': address.ask === question.id,
        title: question.questions[0].question,
      },
      icon('question'),
      h('strong', 'The agent asks'),
      h('span.clock', durationText(Date.parse(question.deadline) / 1000 - secondsNow())),
      h('span.answer', 'Answer'),
    );
  }
  const [job, ...others] = hubJobs().filter(isRunning);
  return (
    job &&
    h(
      'button.running',
      { id: 'agent-line', type: 'button', onclick: () => showJob(job), title: jobTitle(job) },
      icon('busy'),
      job.key && h('span.key', job.key),
      h('span.live', liveLine(job)),
      h('span.clock', dotted(jobTime(job), others.length > 0 && `${others.length} more`)),
    )
  );
}

function questionFields(form, { question, header, options, several }, index) {
  const answer = form.values[index];
  const pick = (label, on) => {
    if (!several) Object.assign(answer, { picks: new Set(), words: '' });
    toggle(answer.picks, label, on);
  };
  return h(
    'fieldset.question',
    { key: index },
    h('legend', header && h('span.faint', header), h('strong', question)),
    several && options.length > 0 && h('p.faint', 'Several may be right.'),
    h(
      'div.options',
      options.map(({ label, description }, i) =>
        h(
          'label.option',
          { key: `${i} ${label}` },
          h('input', {
            type: several ? 'checkbox' : 'radio',
            name: `${form.id}-${index}`,
            checked: answer.picks.has(label),
            onchange: ({ target }) => pick(label, target.checked),
          }),
          h('span', h('strong', label), description && h('span.faint', description)),
        ),
      ),
    ),
    control(answer, 'words', {
      id: `${form.id}-${index}`,
      rows: options.length ? 1 : 3,
      'aria-label': `Your own answer to: ${question}`,
      placeholder: options.length ? 'Or in your own words' : 'Your answer',
      maxlength: LONGEST_ANSWER,
      changed: () => several || answer.picks.clear(),
    }),
  );
}

/** The picks and the person's own words; a text where only one answer is wanted. */
function answerTo({ several }, { picks, words }) {
  const all = [...picks, words.trim()].filter(Boolean);
  return several ? all : (all[0] ?? '');
}

const QUESTION_CLOSED = 'This question is closed';

const closedQuestion = () =>
  h(
    'div.scroller.padded.stack',
    emptyState(
      'check',
      QUESTION_CLOSED,
      'It was answered, or the agent went on without you. Then you can still answer when it ends.',
      button('Close', closeQuestion),
    ),
  );

/** What was written as an answer, when the question was answered or given up meanwhile. */
function lateWords({ values }) {
  const words = values.flatMap(({ picks, words: own }) => [...picks, own]).filter(Boolean);
  const close = button('Close', closeQuestion, { kind: 'quiet' });
  return h('footer.decision', overtakenNote(QUESTION_CLOSED, words.join('\n'), close));
}

function questionPanel() {
  const open = allQuestions().find(({ id }) => id === address.ask);
  const form = formAbout(open?.id, `question ${address.ask}`, () =>
    open.questions.map(() => ({ picks: new Set(), words: '' })),
  );
  if (open) form.subject = open;
  const asked = form?.subject;
  const frame = (trail, ...content) =>
    panelFrame(
      {
        id: 'question',
        label: 'Question of the agent',
        trail,
        close: closeQuestion,
        mounted: (panel) => (panel.querySelector('input, textarea') ?? panel).focus({ preventScroll: true }),
      },
      content,
    );
  if (!asked) return frame(h('div.trail', h('strong', 'The agent asks')), closedQuestion());

  const { path, from, key, sentId, questions, preface, expired } = asked;
  const about = cardOf(key);
  const send = async () => {
    if (form.overtaken) return false;
    const answers = questions.map((question, i) => [question.key, answerTo(question, form.values[i])]);
    const missing = answers.findIndex(([, answer]) => !answer.length);
    if (missing >= 0) {
      focusOn(`${form.id}-${missing}`);
      throw new Refusal(
        questions.length > 1 ? 'One question has no answer yet.' : 'Choose an answer, or write one.',
        { unfilled: true },
      );
    }
    await post(`${path}/answer`, { id: sentId, answers: Object.fromEntries(answers) });
    toast(expired ? 'The agent goes on with your answer' : 'Your answer is on its way');
    if (address.ask === asked.id) closeQuestion();
    return true;
  };
  const end = `end of ${address.ask}`;
  return frame(
    h(
      'div.trail',
      h('span', 'The agent asks'),
      icon('right'),
      about
        ? h('a', { href: linkTo({ card: about.key, ask: '' }) }, about.key, ' ', about.task)
        : h('span', from),
    ),
    formOf(
      '.decides',
      form,
      send,
      h(
        'div.scroller.padded.parts',
        preface &&
          h(
            'section',
            h('h3.faint', 'What it said before'),
            h('div.said-before', { tabindex: 0, ...followsEnd(end) }, markdown(preface)),
          ),
        questions.map((question, i) => questionFields(form, question, i)),
      ),
      form.overtaken
        ? lateWords(form)
        : decisionFooter(
            expired
              ? 'It has gone on without you. Your answer starts it again.'
              : `${timeLeft(asked)}, then it goes on without you.`,
            refusalOf(form),
            expired && button('Leave it', () => leaveQuestion(asked), { kind: 'quiet' }),
            submitButton(form, 'Answer'),
          ),
    ),
  );
}
