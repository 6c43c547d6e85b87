// The fields of a card. Each is saved when the person leaves it.

const FIELD_LABELS = {
  task: 'Title',
  summary: 'Summary',
  status: 'Status',
  assignee: 'Assignee',
  priority: 'Priority',
  labels: 'Labels',
  issueType: 'Task type',
  progress: 'Progress',
  estimateHours: 'Estimate',
  spentHours: 'Spent',
  deadline: 'Deadline',
  finishedOn: 'Finished',
  changeClass: 'Kind of change',
  userFacing: 'Users notice it',
};

/**
 * A control for the value `current` that the server holds under `name` in `group` ("set" or "evidence"), and
 * its refusal. Only what is being typed stands in the form, so a change of the file shows unless one is typing.
 * The field `twin` gets the same value; `label` names a choice.
 */
function savingControl(card, name, current, { group = 'set', twin = name, label, ...options } = {}) {
  const form = keptForm(`${group} ${card.key} ${name}`);
  const held = Array.isArray(current) ? current.join(', ') : String(current ?? '');
  const shown = form.values.text ?? held;
  const revert = () => Object.assign(form, { values: {}, refusal: null });
  const send = async () => {
    const typed = form.values.text;
    if (typed === undefined) return;
    if (await form.send(() => changeCard(card.key, { [group]: { [name]: typed, [twin]: typed } }))) {
      if (form.values.text === typed) revert();
    } else if (!isOpenCard(card)) {
      // The field is out of sight, and its refusal with it.
      toast(`${card.key} is not changed: ${form.refusal.message}`, {
        tone: 'danger',
        action: openCardAction(card.key),
      });
    }
  };
  const save = ({ target }) => {
    const isEmptied = options.required && !target.value.trim();
    // Half a date or number reads as nothing, which would clear the field.
    if (isEmptied || target.validity.badInput) revert();
    if (isEmptied ? held : !target.validity.valid) {
      form.refusal = new Refusal(
        isEmptied ? 'It cannot be empty, and stays as it was.' : complaintAbout(target),
      );
      return null;
    }
    return (form.values.text ?? held) === held && !form.busy ? revert() : inTurn(card.key, send);
  };
  const onkeydown = (event) => {
    if (event.key === 'Escape') {
      revert();
      focusOn('panel');
    }
    if (event.key !== 'Enter') return null;
    event.preventDefault();
    return save(event);
  };
  const id = `${group}-${name}`;
  const choose = (text) => {
    form.values.text = text;
    return inTurn(card.key, send);
  };
  const input = options.options
    ? choiceButton(shown, options.options, choose, { id, label, disabled: options.disabled })
    : control({ text: shown }, 'text', {
        id,
        'aria-invalid': form.refusal ? true : null,
        'data-empty': options.type === 'date' && !held && !form.refusal,
        placeholder: group === 'set' ? '—' : null,
        changed: (text) => (form.values.text = text),
        onblur: save,
        onkeydown,
        ...options,
      });
  return [input, refusalOf(form)];
}

/** Whether something stands in the field that is not saved yet. It is shown then, whatever becomes of the card. */
const isBeingTyped = (card, name) => Boolean(kept.get(`form set ${card.key} ${name}`)?.unsent);

/** Empty fields are folded, until the person wants to see them all. */
const showsAllFields = () => preference('all fields') === 'yes';

function cardHeading(card) {
  // A summary that only repeats the title is not shown, and goes on repeating it.
  const twin = card.summary === card.task ? 'summary' : undefined;
  return [
    h('h2', savingControl(card, 'task', card.task, { rows: 1, 'aria-label': 'Title', required: true, twin })),
    (showsAllFields() || (card.summary && !twin) || isBeingTyped(card, 'summary')) &&
      savingControl(card, 'summary', twin ? '' : card.summary, {
        rows: 1,
        'aria-label': 'Summary',
        placeholder: 'Add a one-line summary',
      }),
  ];
}

const property = (label, id, ...value) =>
  h(
    'div.property',
    { key: String(label) },
    h(id ? 'label' : 'span.name', { for: id }, label),
    h('div', value),
  );

function statusProperty(card) {
  const moving = pendingMoves.get(card.key);
  const shown = [icon(moving?.stage ?? cardIcon(card)), h('span', moving?.name ?? card.statusName)];
  const entries = () => (nextStatuses(card).length ? moveEntries(card) : ['No status may follow this one']);
  return property(
    ['Status', keyCap('M')],
    null,
    button(shown, null, {
      id: 'set-status',
      kind: 'quiet',
      'aria-label': `Status: ${card.statusName}`,
      ...opensMenu(entries),
    }),
  );
}

function labelsProperty(card) {
  const flip = async (label) => {
    const labels = new Set((await cardNow(card)).labels);
    toggle(labels, label);
    await changeCard(card.key, { set: { labels: [...labels] } });
  };
  const entries = () => {
    const { labels } = cardOf(card.key) ?? card;
    return [
      hub.labels.map((label) => ({
        label,
        checked: labels.includes(label),
        stays: true,
        run: () => inTurn(card.key, () => flip(label)),
      })),
      {
        label: 'Manage labels…',
        icon: 'settings',
        run: () => go({ view: 'settings', tab: 'labels', card: '' }),
      },
    ];
  };
  const shown = card.labels.length
    ? card.labels.map((label) => h('span.label', label))
    : h('span.faint', 'None');
  return property(
    'Labels',
    null,
    button(shown, null, {
      id: 'set-labels',
      kind: 'quiet',
      'aria-label': `Labels: ${card.labels.join(', ') || 'none'}`,
      ...opensMenu(entries),
    }),
  );
}

/** Shows the new person at once, and the old one again when that is refused. */
function personProperty(card, name, current, label = FIELD_LABELS[name]) {
  const chosen = keep(`person ${card.key} ${name}`, () => ({ names: [] }));
  const choose = async (person) => {
    chosen.names.push(person);
    try {
      await inTurn(card.key, () => changeCard(card.key, { set: { [name]: person } }));
    } finally {
      chosen.names.shift();
    }
  };
  const shown = chosen.names.at(-1) ?? current;
  return property(label, null, personButton(shown, choose, { id: `set-${name}`, label, kind: 'quiet' }));
}

/** Those that say something, and behind a fold those that are empty. */
function cardFields(card) {
  const typed = (name) => isBeingTyped(card, name);
  const saving = (name, current, options, label = FIELD_LABELS[name]) =>
    property(
      label,
      `set-${name}`,
      savingControl(card, name, current, { label, ...options }),
      // A browser writes dates in a way of its own, unless they are being typed.
      options.type === 'date' && h('span.as-text', dayText(current, hub.today) || '—'),
    );
  const hours = (name, current) =>
    saving(name, current, { type: 'number', min: 0, step: 'any' }, `${FIELD_LABELS[name]}, hours`);
  const needs = card.deps.map((key) =>
    cardOf(key)
      ? h(
          'a.needs',
          { href: cardLink(key), title: dotted(cardOf(key).task, cardOf(key).statusName) },
          icon(cardIcon(cardOf(key))),
          key,
        )
      : h('span.needs', key),
  );
  const packField = (entry) => {
    const current = card.packFields[entry.id];
    if (entry.type === 'person' && entry.writable)
      return [current, personProperty(card, entry.id, current ?? '', entry.label)];
    const options = { ...packControl(entry), disabled: !entry.writable };
    return [current || typed(entry.id), saving(entry.id, current, options, entry.label)];
  };
  const packFields = (card.fieldsManifest ?? [])
    .filter(({ id }) => !(id in FIELD_LABELS) && id in card.packFields)
    .map(packField);
  const timed = (isTimed() && !card.unscheduled) || typed('estimateHours') || typed('spentHours');
  // [whether it says something, the field]
  const fields = [
    [true, card.node ? nodeProperties(card) : statusProperty(card)],
    [true, personProperty(card, 'assignee', card.assignee)],
    hub.priorities.length > 0 && [
      card.priority,
      saving('priority', card.priority, { options: hub.priorities }),
    ],
    [card.labels.length, labelsProperty(card)],
    [card.deadline || typed('deadline'), saving('deadline', card.deadline, { type: 'date' })],
    ...packFields,
    ...(card.node
      ? []
      : [
          [needs.length, needs.length > 0 && property('Needs', null, needs)],
          timed && [
            card.estimated || typed('estimateHours'),
            hours('estimateHours', card.estimated ? card.est : ''),
          ],
          timed && [card.spent || typed('spentHours'), hours('spentHours', card.spent || '')],
          [
            (card.progress > 0 && card.bucket === 'inprog') || typed('progress'),
            saving('progress', card.progress, { type: 'number', min: 0, max: 100 }, 'Progress, %'),
          ],
          (card.bucket === 'done' || typed('finishedOn')) && [
            card.finish || typed('finishedOn'),
            saving('finishedOn', card.finish, { type: 'date' }),
          ],
          hub.taskTypes.length > 0 && [
            false,
            saving('issueType', card.issueType, { options: hub.taskTypes }),
          ],
          [false, saving('changeClass', card.changeClass, { options: changeKindChoices() })],
          [false, saving('userFacing', card.userFacing, { options: YES_OR_NO })],
        ]),
  ].filter((entry) => entry && entry[1]);
  const all = showsAllFields();
  const hidden = fields.filter(([says]) => !says).length;
  return h(
    'div.fields',
    fields.filter(([says]) => says || all).map(([, shape]) => shape),
    hidden > 0 &&
      button(
        all ? 'Fewer fields' : `${counted(hidden, 'more field')}`,
        () => prefer('all fields', all ? '' : 'yes'),
        {
          icon: all ? 'up' : 'down',
          kind: 'quiet',
        },
      ),
  );
}

const YES_OR_NO = [
  ['yes', 'Yes'],
  ['no', 'No'],
];
const changeKindChoices = () => hub.changeKinds.map((kind) => [kind, capital(kind)]);

function cardEvidence(card) {
  const wanted = wantedEvidence.get(card.key) ?? [];
  const entry = (described) => {
    const { id, label, required, type } = described;
    const missing = card.evidenceMissing.includes(id) && wanted.includes(id);
    const files = type === 'file' && {
      suggestions: card.files.map((file) => file.rel),
      placeholder: 'A file attached to the card, or where it lies',
    };
    const attach = async (chosen) => {
      const [{ rel }] = await attachFiles(card, chosen);
      return changeCard(card.key, { evidence: { [id]: rel } });
    };
    return h(
      'div.field',
      { key: id },
      h('label', { for: `evidence-${id}` }, label, required && h('span.faint', ' · needed for review')),
      savingControl(card, id, card.evidence[id], {
        group: 'evidence',
        label,
        ...packControl(described),
        ...files,
        ...(missing && { 'aria-invalid': true }),
      }),
      type === 'file' && fileButton('Attach it', attach, { kind: 'quiet' }),
      missing &&
        h(
          'p.refusal',
          { mounted: (line) => line.scrollIntoView({ block: 'nearest' }) },
          icon('warning'),
          'This is missing.',
        ),
    );
  };
  return (
    card.evidenceManifest &&
    h(
      'section.part.evidence',
      h('header', h('h3', 'Evidence')),
      h('div.stack', card.evidenceManifest.map(entry)),
    )
  );
}
