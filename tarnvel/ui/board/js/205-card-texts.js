// The texts of a card: each section is edited in place, while others may write it too.

const REQUEST_ORIGIN = /^\*\*By:\*\* (.*?)(?: · \*\*On:\*\* (.*))?(?:\n+|$)/;

/** Tells what an edit has set off besides itself. */
function afterTextEdit(reply) {
  if (reply.scope?.flagged)
    toast('Saved. Cards were planned for the old words: decide whether they still fit.', { tone: 'warning' });
}

/**
 * What the heading says to people. Those of the templates begin with a picture, and may end with words to agents, in
 * capitals; "Export (PDF)" is somebody's own.
 */
function headingText(heading) {
  const text = withoutEmoji(heading);
  return text === heading ? text : text.replace(/ (\(|— )[^()]*[A-Z]{2}.*$/, '');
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

/** Stores pasted images with the card; a markdown link for each. */
async function storedImages(card, images) {
  const { files } = await post(route`card/${card.key}/files`, {
    files: await encodedFiles(images),
    images_only: true,
  });
  return files.map((file) => `![${file.name}](${file.href})`);
}

/** A text area that stores pasted images with the card, and puts their links where the cursor is. */
function textEditor(card, form, props) {
  const id = `${form.id}-text`;
  const insert = async (images) => {
    const links = await storedImages(card, images);
    const area = document.getElementById(id);
    if (!area) return;
    area.setRangeText(links.join('\n'), area.selectionEnd, area.selectionEnd, 'end');
    form.values.text = area.value;
  };
  const paste = (images) => {
    const inserted = insert(images);
    form.arriving = Promise.allSettled([form.arriving, inserted]);
    return inserted;
  };
  return control(form.values, 'text', { id, ...props, ...takesPastedImages(paste) });
}

const editors = new Map();

/** Heading → the form of its open editor. */
function editorsOf(card) {
  const key = card.key.toUpperCase();
  if (!editors.has(key)) editors.set(key, new Map());
  return editors.get(key);
}

const isEdited = ({ values }) => values.text !== values.original;
const editedText = (card) =>
  [...editorsOf(card).values()]
    .filter(isEdited)
    .map(({ values }) => values.text)
    .join('\n\n');
const hasUnsavedText = () =>
  [...keptForms(), ...overlays.map(({ form }) => form)].some((form) => form?.unsent) ||
  [...editors.values()].some((forms) => [...forms.values()].some(isEdited));

/** Whether there is anything in the card's panel that the person has entered, and that the server has not got. */
function holdsWords(key) {
  const places = ['verdict', 'breakdown', 'set', 'evidence'].map((place) => `form ${place} ${key} `);
  return (
    [...editorsOf({ key }).values()].some(isEdited) ||
    [...kept].some(([name, state]) => state?.unsent && places.some((place) => `${name} `.startsWith(place)))
  );
}
const editButtonId = (heading) => `edit-${encodeURIComponent(heading)}`;

/** The line that says who asked, and when, is no part of the words. */
function withoutOrigin(text) {
  const [origin = ''] = text.match(REQUEST_ORIGIN) ?? [];
  return [origin, text.slice(origin.length)];
}

function openEditor(card, { heading, text, sha }) {
  const [origin, words] = withoutOrigin(text);
  const form = new Form({ text: words, sha, original: words, origin });
  editorsOf(card).set(heading, form);
  focusOn(`${form.id}-text`);
}

function sectionEditor(card, heading, form) {
  const close = () => {
    // After a slow save another editor may be open there.
    if (editorsOf(card).get(heading) === form) editorsOf(card).delete(heading);
    // After a slow save the person may be typing elsewhere.
    if (document.getElementById(`${form.id}-text`)?.form.contains(document.activeElement))
      focusOn(editButtonId(heading));
  };
  const cancel = () => {
    close();
    const reopen = () => {
      editorsOf(card).set(heading, form);
      openCard(card.key);
      focusOn(`${form.id}-text`);
    };
    if (isEdited(form))
      toast('Your changes are put aside', { tone: 'accent', action: { label: 'Take back', run: reopen } });
  };
  const save = async ({ text, sha, origin }) => {
    try {
      const saved = await saveSection(card, heading, sha, origin + text);
      // What was typed meanwhile is still to be saved.
      if (form.values.text === text) close();
      else Object.assign(form.values, { sha: saved.sha, original: text, theirs: undefined });
    } catch (error) {
      if (!error.reply?.stale) throw error;
      // The person sees the other version now, so the next save may replace it.
      const [, theirs] = withoutOrigin(error.reply.current.replace(/^.*\n*/, '').trimEnd());
      Object.assign(form.values, { sha: error.reply.sha, theirs });
    }
  };
  const { theirs, text } = form.values;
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
      stale &&
        h(
          'div',
          { key: 'theirs' },
          h('h4', 'Current text; what yours does not have is marked'),
          h(
            'pre.theirs',
            { tabindex: 0 },
            wordsApart(theirs, text).map(([piece, isNew]) => (isNew ? h('mark', piece) : piece)),
          ),
        ),
      h(
        'div',
        { key: 'mine' },
        stale && h('h4', 'Your text'),
        textEditor(card, form, { 'aria-label': headingText(heading), rows: 6 }),
      ),
    ),
    cardOf(card.key) &&
      !sectionNamed(card, heading) &&
      overtakenNote('The card has no such section any more', text),
    refusalOf(form),
    h(
      'div.actions',
      submitButton(form, stale ? 'Save my text' : 'Save'),
      button('Cancel', cancel),
      h('span.faint', 'Paste images · Ctrl+Enter saves'),
    ),
  );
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

/** The boxes of a text that can be ticked are reached by the Tab key, too. */
function offerBoxes(text) {
  for (const box of text.querySelectorAll('.box')) {
    box.tabIndex = 0;
    box.setAttribute('role', 'checkbox');
    box.setAttribute('aria-checked', box.querySelector('.icon') ? 'true' : 'false');
  }
}

function wholeTextDialog(card) {
  openDialog({
    title: `The whole text of ${card.key}`,
    draft: `text of ${card.key}`,
    wide: true,
    values: { text: card.body, original: card.body },
    fields: (form) => textEditor(card, form, { 'aria-label': 'Text of the card', rows: 18 }),
    submit: (form) => (form.refusal?.reply.stale ? 'Save all the same' : 'Save'),
    async work(values) {
      const { text } = values;
      // The server takes a whole text without asking what it was made from.
      const { body } = await cardNow(card);
      const added = body.startsWith(values.original) ? body.slice(values.original.length) : null;
      if (added === null) {
        values.original = body;
        throw new Refusal('The card was changed while you were writing. Saving replaces that change.', {
          stale: true,
        });
      }
      afterTextEdit(await changeCard(card.key, { body: text.replace(/\n*$/, '\n') + added }));
    },
  });
}
