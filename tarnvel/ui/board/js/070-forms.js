// Forms, and the one way to show a refusal: beside the control that caused it, with all that was typed kept.

/** What the values say, as a text to compare. A field that says nothing is as good as none, and 5 is what "5" is. */
const contentOf = (values) =>
  JSON.stringify(values, (name, value) => {
    if (value instanceof Set || value instanceof Map) return [...value];
    return (typeof value === 'number' ? String(value) : (value?.trim?.() ?? value)) || undefined;
  });

let formCount = 0;

class Form {
  id = `form-${++formCount}`;
  busy = false;
  /** Settles when the images that were pasted into it are there: nothing is sent before. */
  arriving = null;
  refusal = null;
  /** Whether a field has shown the refusal in this drawing. */
  claimed = false;
  #told;
  /** The contents at the start, and when they were last sent. */
  #settled;

  /** `told` gives what counts of the values, when that is not all of them. */
  constructor(values = {}, told = (all) => all) {
    this.values = values;
    this.#told = told;
    this.#settled = [this.#content];
  }

  get #content() {
    return contentOf(this.#told(this.values));
  }

  /** Whether the person has entered something that the server has not got. */
  get unsent() {
    return !this.#settled.includes(this.#content);
  }

  /** Goes on from these values, if the form has begun with them or sent them; false when they are news to it. */
  goOnFrom(values) {
    const content = contentOf(this.#told(values));
    const isKnown = this.#settled.includes(content);
    if (isKnown) this.#settled = [content];
    return isKnown;
  }

  /** From now on these values, or those of that `content`, are no loss. */
  settle(content = this.#content) {
    this.#settled = [this.#settled[0], content];
  }

  /**
   * Runs `work` unless the last one still runs; false when it was refused. It gets the values, and the way on from here
   * as `goFromHere` gives it. Work that sends nothing returns false.
   */
  async send(work) {
    if (this.busy) return false;
    const goOn = goFromHere();
    Object.assign(this, { busy: true, refusal: null, claimed: false });
    redraw();
    try {
      // Else the work begins at once, before anything is drawn anew.
      if (this.arriving) await this.arriving;
      const content = this.#content;
      if ((await work(this.values, goOn)) !== false) this.settle(content);
      return true;
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      this.refusal = error;
      focusOn(`${this.id}-${error.reply.field}`);
      return false;
    } finally {
      this.busy = false;
      redraw();
    }
  }
}

const keptForm = (key, values) => keep(`form ${key}`, () => new Form(values));
const keptForms = () => [...kept.values()].filter((state) => state instanceof Form);

/**
 * The form in which `subject` is edited, which `valuesOf` makes of it; null when there is neither. It begins anew with
 * another subject, unless it holds something unsent: then it stays with the one that it was made for, and is
 * `overtaken`. `forget` lets it go.
 */
function formAbout(subject, key, valuesOf, told) {
  const name = `form ${key}`;
  const version = JSON.stringify(subject);
  const last = kept.get(name);
  // Who writes on after a save has not been overtaken by herself.
  if (subject && last?.version !== version && !last?.busy && last?.goOnFrom(valuesOf(subject)))
    Object.assign(last, { subject, version });
  const isCurrent = last?.version === version;
  if (last && (isCurrent || last.busy || last.unsent))
    return Object.assign(last, { overtaken: !isCurrent && !last.busy });
  forget(name);
  if (!subject) return subject;
  const form = keep(name, () => Object.assign(new Form(valuesOf(subject), told), { subject, version }));
  // Whoever is in a field of the last one stays there.
  if (last) form.id = last.id;
  return form;
}

/** Lets a form go, until the person takes that back: then `reopen` shows it again. */
function putAside(key, reopen = () => {}, told = 'What you wrote is put aside') {
  const form = kept.get(`form ${key}`);
  forget(`form ${key}`);
  toast(told, {
    tone: 'accent',
    action: {
      label: 'Take back',
      run() {
        kept.set(`form ${key}`, form);
        return reopen();
      },
    },
  });
}

/**
 * Whether a form is shown, under the name of its place: while that is `due`, and then until what it holds was sent, or
 * `forget` leaves the place.
 */
function staysShown(place, form, due) {
  if (due || !form?.unsent) forget(place);
  return keep(place, () => due);
}

/** Beside words whose reason has gone: what has happened, and what can be done with the words. */
function overtakenNote(told, words, ...ways) {
  return note(
    'warning',
    h('strong', told),
    h('p', 'What you wrote is still here.'),
    h('div.actions', words && button('Copy it', () => copyText(words), { icon: 'copy' }), ways),
  );
}

/** The refusal that names the field; without a name, the one that no field has shown. */
function refusalOf(form, name) {
  if (!form.refusal || (name ? form.refusal.reply.field !== name : form.claimed)) return null;
  if (name) form.claimed = true;
  return h(
    'p.refusal',
    { role: 'alert', id: name && `${form.id}-${name}-refusal` },
    icon('warning'),
    capital(form.refusal.words),
  );
}

/** Has the field `name` show a refusal of the promise `work`, if that `concerns` it. */
async function blaming(name, work, concerns = ({ status }) => status >= 400 && status < 500) {
  try {
    return await work;
  } catch (error) {
    if (error instanceof Refusal && concerns(error)) error.reply.field = name;
    throw error;
  }
}

/** What a browser would say in a bubble of its own. */
function complaintAbout({ validity, type, min, max, title }) {
  if (validity.valueMissing) return type === 'radio' ? 'Choose one of these.' : 'Fill this in first.';
  if (validity.badInput) return type === 'date' ? 'This is not a whole date.' : 'This is not a number.';
  if (validity.patternMismatch) return title;
  if (validity.rangeUnderflow) return `At least ${min}.`;
  return validity.rangeOverflow ? `At most ${max}.` : 'This does not fit here.';
}

/** A form element that sends with Enter in a line and with Ctrl+Enter anywhere. */
function formOf(selector, form, work, ...children) {
  return h(
    `form${selector}`,
    {
      key: form.id,
      id: form.id,
      novalidate: true,
      onsubmit(event) {
        event.preventDefault();
        const wrong = [...event.currentTarget.elements].find(
          (input) => input.willValidate && !input.validity.valid,
        );
        if (!wrong) return form.send(work);
        const field = wrong.id.replace(`${form.id}-`, '');
        form.refusal = new Refusal(complaintAbout(wrong), { field, unfilled: true });
        form.claimed = false;
        return wrong.focus();
      },
      oninput() {
        if (form.refusal?.reply.unfilled) form.refusal = null;
      },
      onkeydown(event) {
        if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey)) return;
        event.preventDefault();
        event.currentTarget.requestSubmit();
      },
    },
    children,
  );
}

const submitButton = (form, label, options) =>
  button(label, null, { type: 'submit', kind: 'primary', busy: form.busy, ...options });

/** A button whose work may be refused; the form shows why. */
function workButton(form, label, work, options) {
  const press = () => {
    form.pressed = label;
    return form.send(work);
  };
  return button(label, press, { busy: form.busy && form.pressed === label, ...options });
}

/**
 * Edits `values[name]`. With `options` (texts, or [value, label]) a select, with `rows` a text area, else an
 * input of `type`; `suggestions` are offered while typing, and `changed` is told every new value.
 */
function control(values, name, { options, suggestions, changed, ...props } = {}) {
  const property = props.type === 'checkbox' ? 'checked' : 'value';
  const all = {
    [property]: property === 'checked' ? Boolean(values[name]) : String(values[name] ?? ''),
    'data-empty': props.type === 'date' && !values[name],
    oninput({ target }) {
      values[name] = target[property];
      return changed?.(values[name]);
    },
    ...props,
  };
  if (options) {
    const pairs = options.map((option) => (Array.isArray(option) ? option : [option, option]));
    if (!pairs.some(([value]) => String(value) === all.value)) pairs.unshift([all.value, all.value || '—']);
    return h(
      'select.input',
      all,
      pairs.map(([value, label]) => h('option', { key: value, value: String(value) }, label)),
    );
  }
  if (props.rows) return h('textarea.input', all);
  if (['checkbox', 'radio'].includes(props.type)) return h('input', all);
  const list = suggestions && `${props.id}-suggestions`;
  return [
    h('input.input', { autocomplete: 'off', list, ...all }),
    list &&
      h(
        'datalist',
        { id: list },
        suggestions.map((value) => h('option', { value })),
      ),
  ];
}

/** A control with its label, its `hint`, and the refusal that names it. */
function field(form, name, label, { hint, values = form.values, ...options } = {}) {
  const id = `${form.id}-${name}`;
  const refusal = refusalOf(form, name);
  const input = control(values, name, {
    id,
    'aria-invalid': refusal ? true : null,
    'aria-describedby': refusal ? `${id}-refusal` : hint && `${id}-hint`,
    ...options,
  });
  const caption = h('label', { for: id }, label);
  return h(
    options.type === 'checkbox' ? 'div.field.ticked' : 'div.field',
    { key: name },
    options.type === 'checkbox' ? [input, caption] : [caption, input],
    hint && h('p.faint', { id: `${id}-hint` }, hint),
    refusal,
  );
}

const fieldRow = (...fields) => h('div.field-row', fields);

/** The options of a control for a field that a pack describes. */
function packControl({ type, options, required }) {
  if (type === 'select') return { options: options ?? [], required };
  if (type === 'tags') return { placeholder: 'One, another', required };
  return {
    type: ['number', 'date'].includes(type) ? type : 'text',
    step: type === 'number' ? 'any' : null,
    required,
  };
}

const rowKeys = new WeakMap();
let rowCount = 0;

/** Tells apart the rows of a list that is being edited. */
function keyOfRow(row) {
  if (!rowKeys.has(row)) rowKeys.set(row, `row-${++rowCount}`);
  return rowKeys.get(row);
}

function removeFrom(list, item) {
  list.splice(list.indexOf(item), 1);
}

/** Edits the list `form.values[name]`, a line a row; `columns` are [name, label, options of the control]. */
function rowsField(form, name, label, { columns, add, blank = {}, hint }) {
  const rows = form.values[name];
  const addRow = () => {
    rows.push({ ...blank });
    focusOn(`${keyOfRow(rows.at(-1))}-${columns[0][0]}`);
  };
  return h(
    'fieldset.field',
    { key: name },
    h('legend', label),
    hint && h('p.faint', hint),
    rows.map((row) =>
      h(
        'div.line',
        { key: keyOfRow(row) },
        columns.map(([column, title, options]) => [
          control(row, column, {
            id: `${keyOfRow(row)}-${column}`,
            'aria-label': title,
            placeholder: title,
            ...options,
          }),
          options?.type === 'number' && h('span.unit.faint', title.toLowerCase()),
        ]),
        iconButton('close', 'Remove this line', () => removeFrom(rows, row)),
      ),
    ),
    refusalOf(form, name),
    button(add, addRow, { icon: 'plus', kind: 'quiet' }),
  );
}

/** Things that were picked, each with a way to take it out again. */
function pickedList(items, nameOf) {
  return items.map((item) =>
    h(
      'span.chip',
      icon('file'),
      h('span', nameOf(item)),
      iconButton('close', `Remove ${nameOf(item)}`, () => removeFrom(items, item)),
    ),
  );
}
