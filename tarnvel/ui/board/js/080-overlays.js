// What lies above the page: dialogs, menus, toasts.

const overlays = [];
let overlayCount = 0;

/** Shows a native dialog, whose element `view(props, close)` makes with those props; it may hold a `form`. */
function openOverlay(view, form) {
  const overlay = { id: `overlay-${++overlayCount}`, form };
  const close = () => {
    document.getElementById(overlay.id)?.close();
    if (overlays.includes(overlay)) removeFrom(overlays, overlay);
    redraw();
  };
  overlay.view = () =>
    view({ id: overlay.id, onclose: close, mounted: (dialog) => dialog.showModal() }, close);
  overlays.push(overlay);
  redraw();
}

/**
 * A form in a dialog. `fields(form)` draws it, `work` is its one action, if it has any, as `Form.send` takes it, named
 * `submit` (a text, or a function of the form); it closes when that was not refused. With `draft`, what was typed is
 * kept under that name until it is sent or cancelled: Escape loses nothing, and Cancel can be taken back. One that is
 * `ready` takes Enter at once.
 */
function openDialog(dialog) {
  const { title, text, values, draft, fields, submit, work, danger, wide } = dialog;
  const { ready = !fields && !danger } = dialog;
  // Where nothing was begun, what the dialog is opened with this time holds.
  if (draft && !keptForm(draft, values).unsent) forget(`form ${draft}`);
  const form = draft ? keptForm(draft, values) : new Form(values);
  form.refusal = null;
  openOverlay((props, close) => {
    // Once this one is cancelled, the place of the draft belongs to the next dialog.
    const isKept = () => draft && kept.get(`form ${draft}`) === form;
    const end = () => {
      if (isKept()) forget(`form ${draft}`);
      close();
    };
    const cancel = (told) => {
      if (isKept() && form.unsent) putAside(draft, () => openDialog(dialog), told);
      end();
    };
    const finish = async (typed, goOn) => {
      if (!work) return false;
      const sent = contentOf(typed);
      try {
        await work(typed, goOn);
      } catch (error) {
        // Whoever has closed the dialog meanwhile would not hear of it.
        if (error instanceof Refusal && !document.getElementById(props.id)) toast(error, { tone: 'danger' });
        throw error;
      }
      form.settle(sent);
      cancel('What you wrote meanwhile is put aside');
    };
    const label = typeof submit === 'function' ? submit(form) : submit;
    const body = fields && fields(form, close);
    return h(
      'dialog.dialog',
      { ...props, 'data-wide': wide, 'aria-labelledby': `${props.id}-title` },
      formOf(
        '',
        form,
        finish,
        h('header', h('h2', { id: `${props.id}-title` }, title), text && h('p.faint', text)),
        body && h('div.stack', body),
        h(
          'footer',
          refusalOf(form),
          h(
            'div.actions',
            button(label ? 'Cancel' : 'Close', () => cancel()),
            label &&
              submitButton(form, label, {
                kind: danger ? 'danger' : 'primary',
                autofocus: ready,
              }),
          ),
        ),
      ),
    );
  }, form);
}

/** Asks for one line of text, which takes nothing more while it is being saved. */
function askFor({ label, value = '', work, field: options, ...dialog }) {
  openDialog({
    ...dialog,
    values: { text: value },
    fields: (form) =>
      field(form, 'text', label, {
        required: true,
        readonly: form.busy,
        onfocus: ({ target }) => target.select(),
        ...options,
      }),
    work: ({ text }) => blaming('text', work(text)),
  });
}

const MENU_GAP = 4;

function placeMenu(menu, anchor) {
  const { width, height } = menu.getBoundingClientRect();
  const left = anchor.left + width + MENU_GAP < innerWidth ? anchor.left : anchor.right - width;
  const top =
    anchor.bottom + height + 2 * MENU_GAP < innerHeight
      ? anchor.bottom + MENU_GAP
      : anchor.top - height - MENU_GAP;
  menu.style.left = `${Math.max(MENU_GAP, Math.min(left, innerWidth - width - MENU_GAP))}px`;
  menu.style.top = `${Math.max(MENU_GAP, top)}px`;
}

/** Arrows go through the items, letters to the next one that begins with them. */
function walkMenu(event) {
  const items = [...event.currentTarget.querySelectorAll('button')];
  const at = items.indexOf(document.activeElement);
  // The name of a key is no letter: Enter chooses, though an item may begin with that word.
  const begins = (item) =>
    event.key.length === 1 && item.textContent.toLowerCase().startsWith(event.key.toLowerCase());
  const named = [...items.slice(at + 1), ...items.slice(0, at + 1)].find(begins);
  const to = { ArrowDown: at + 1, ArrowUp: at - 1, Home: 0, End: -1 }[event.key];
  if (to === undefined && (!named || event.key === ' ')) return;
  event.preventDefault();
  (to === undefined ? named : items.at(to % items.length)).focus();
}

/**
 * Opens a menu at an element. `entries()` gives texts, which are headings, and items { label, icon, face, run,
 * checked, danger, stays }: `face` is the name of a person, and one that `stays` leaves the menu open.
 */
function openMenu(element, entries) {
  const anchor = element.getBoundingClientRect();
  openOverlay((props, close) => {
    const item = ({ label, icon: picture, face, run, checked, danger, stays }) =>
      h(
        'button',
        {
          key: label,
          type: 'button',
          role: checked === undefined ? 'menuitem' : 'menuitemcheckbox',
          'aria-checked': checked,
          'data-danger': danger,
          onclick() {
            if (!stays) close();
            return run();
          },
        },
        picture && icon(picture),
        face && avatar(face),
        h('span', label),
        checked && icon('check'),
      );
    const isChoice = (entry) => entry?.checked !== undefined;
    const line = (entry, i, all) =>
      typeof entry === 'string'
        ? h('div.heading', { key: entry, role: 'presentation' }, entry)
        : [isChoice(all[i - 1]) && !isChoice(entry) && h('hr'), item(entry)];
    return h(
      'dialog.menu',
      {
        ...props,
        'aria-label': 'Menu',
        drawn: (menu) => placeMenu(menu, anchor),
        onclick: ({ target, currentTarget }) => target === currentTarget && close(),
        onkeydown: walkMenu,
      },
      h('div', { role: 'menu' }, entries().flat().filter(Boolean).map(line)),
    );
  });
}

const opensMenu = (entries) => ({
  'aria-haspopup': 'menu',
  onclick: ({ currentTarget }) => openMenu(currentTarget, entries),
});
/** Every tile and row has one, so its dots are a style: an icon is much slower to draw. */
const moreButton = (label, entries, props) =>
  iconButton(null, label, null, { 'data-dots': true, ...opensMenu(entries), ...props });

/**
 * A choice that is saved at once. Unlike a select it gives the focus back, so that the page's keys do not change it
 * again. `options` are texts, or [value, label]; with `arrow` it looks like a choice among texts, too.
 */
function choiceButton(current, options, choose, { label, arrow, ...props }) {
  const pairs = options.map((option) => (Array.isArray(option) ? option : [option, option]));
  const [, shown] = pairs.find(([value]) => value === current) ?? [current, current];
  const entry = ([value, text]) => ({
    label: text,
    checked: value === current,
    run: () => value !== current && choose(value),
  });
  const face = shown ? h('span', shown) : h('span.faint', '—');
  return button([face, arrow && icon('down')], null, {
    kind: 'quiet',
    'aria-label': `${label}: ${shown || 'none'}`,
    ...props,
    ...opensMenu(() => pairs.map(entry)),
  });
}

const TOAST_MS = { danger: 12_000, offer: 10_000, usual: 5000 };
/** One of each kind at most: a way back, a fault, news. The last one is seen, and those below it come back when it has gone. */
let toasts = [];
let toastTimer = 0;

/** Whether it lets the person undo what she has just done: Z does that, and what arrives meanwhile waits. */
const offersReturn = (entry) => entry?.action?.label === 'Take back';
const kindOfToast = (entry) => (offersReturn(entry) ? 'return' : entry.tone === 'danger' ? 'fault' : 'news');

function changeToasts(changed) {
  const entry = changed.at(-1);
  const isShown = entry === toasts.at(-1);
  toasts = changed;
  redraw();
  if (isShown) return;
  clearTimeout(toastTimer);
  if (entry)
    toastTimer = setTimeout(
      entry.dismiss,
      TOAST_MS[entry.tone] ?? TOAST_MS[entry.action ? 'offer' : 'usual'],
    );
}

/**
 * Says a text, or a refusal in its words of the moment. Options: `tone`, an `action` { label, run }, and `arrived` for
 * what nobody has done just now: it waits until an offer to take something back has gone.
 */
function toast(said, { tone = 'success', action, arrived } = {}) {
  const entry = {
    get text() {
      return capital(said.words ?? said);
    },
    tone,
    action,
  };
  entry.dismiss = () => changeToasts(toasts.filter((other) => other !== entry));
  const others = toasts.filter((other) => kindOfToast(other) !== kindOfToast(entry));
  const waits = arrived && others.some(offersReturn);
  changeToasts(waits ? [entry, ...others] : [...others, entry]);
}

/** Takes the offer of the toast that stands. */
function takeToastAction() {
  const entry = toasts.at(-1);
  entry.dismiss();
  return entry.action.run();
}

const takeLastBack = () => (offersReturn(toasts.at(-1)) ? takeToastAction() : null);

/** The page gives it a place that is always free, so that it never comes between a person and a click. */
function toastList() {
  const entry = toasts.at(-1);
  // A long one is cut short: a click shows it whole and keeps it, the next one puts it away.
  const read = () => {
    if (entry.whole) return entry.dismiss();
    clearTimeout(toastTimer);
    return (entry.whole = true);
  };
  return h(
    'div.toasts',
    { role: 'status' },
    entry &&
      h(
        'div.toast',
        { key: keyOfRow(entry), 'data-tone': entry.tone, 'data-whole': entry.whole },
        icon(NOTE_ICONS[entry.tone] ?? 'info'),
        h('span', { title: entry.text, onclick: read }, entry.text),
        entry.action &&
          button([entry.action.label, offersReturn(entry) && keyCap('Z')], takeToastAction, {
            kind: 'quiet',
          }),
        entry.tone === 'danger' && iconButton('close', 'Dismiss', entry.dismiss),
      ),
  );
}

const overlayLayer = () => overlays.map((overlay) => overlay.view());
