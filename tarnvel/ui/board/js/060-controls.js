// The controls of all views, made once.

const icon = (name) =>
  h('svg.icon', { 'aria-hidden': true, 'data-icon': name }, h('use', { href: `#icon-${name}` }));

/** Options: `icon`, `kind` (primary, quiet, danger), `busy`, and attributes. */
function button(label, onclick, { icon: picture, kind, busy, ...props } = {}) {
  return h(
    'button.button',
    {
      type: 'button',
      onclick: busy ? null : onclick,
      'data-kind': kind,
      'aria-disabled': busy || null,
      ...props,
    },
    busy ? icon('busy') : picture && icon(picture),
    label,
  );
}

function iconButton(picture, label, onclick, props = {}) {
  return h(
    'button.button.square',
    { type: 'button', onclick, 'data-kind': 'quiet', 'aria-label': label, title: label, ...props },
    picture && icon(picture),
  );
}

/** A button that keeps only its icon where there is little room. */
const shortButton = (label, onclick, options) =>
  button(h('span.wide-only', label), onclick, { 'aria-label': label, title: label, ...options });

/** Tones: accent, success, warning, danger; none is grey. */
const badge = (text, tone, picture) =>
  h('span.badge', { 'data-tone': tone }, picture && icon(picture), h('span', text));

const NOTE_ICONS = { danger: 'warning', warning: 'warning', success: 'check' };

function note(tone, ...children) {
  return h(
    'div.note',
    { 'data-tone': tone, role: tone === 'danger' ? 'alert' : null },
    icon(NOTE_ICONS[tone] ?? 'info'),
    h('div', children),
  );
}

function meter(percent, label) {
  return h(
    'span.meter',
    { role: 'img', 'aria-label': label ?? `${percent}% done`, title: label ?? `${percent}% done` },
    h('span', { style: `width: ${Math.min(100, Math.max(0, percent))}%` }),
  );
}

function avatar(name) {
  const hue = [...name.toLowerCase()].reduce((sum, letter) => (sum * 31 + letter.codePointAt(0)) % 360, 0);
  const initial = [...name][0]?.toUpperCase();
  return h('span.avatar', {
    style: `--hue: ${hue}`,
    role: 'img',
    'aria-label': name,
    title: name,
    'data-initial': initial,
  });
}

const keyCap = (name) => h('kbd', { 'aria-hidden': true }, name);

/** What opens over the right half of a view: its header with the way out, and `content`. */
function panelFrame({ label, trail, actions, close, closeLabel = 'Close', ...props }, ...content) {
  return h(
    'aside.panel',
    { id: 'panel', tabindex: -1, 'aria-label': label, ...props },
    // With a key, for what comes before it while one presses it would take its place.
    h('header', trail, actions, iconButton('close', closeLabel, close, { key: 'close' })),
    content,
  );
}

/** The foot of a panel or view, where the eye ends: what is to be decided now. */
const decisionFooter = (text, ...buttons) =>
  h('footer.decision', h('span.faint', text), h('div.actions', buttons));

/** Says what belongs in a place, and offers the first step. */
function emptyState(picture, title, text, ...actions) {
  return h(
    'div.empty',
    h('span.emblem', icon(picture)),
    h('h2', title),
    h('p', text),
    h('div.actions', actions),
  );
}

/** A titled part of a view, with its actions at the right. */
function block({ title, hint, actions }, ...children) {
  return h(
    'section.block',
    { key: title },
    h('header', h('div', h('h2', title), hint && h('p.faint', hint)), actions && h('div.actions', actions)),
    children,
  );
}

/** Rows in a frame, or the sentence that says there are none. */
const rowList = (rows, none) => h('div.rows', rows.length ? rows : h('p.row.faint', none));

/**
 * Links between the parts of a view; `choices` are [value, label, icon, what else is looked for there], the first is
 * that of no value.
 */
function tabs(name, choices) {
  const current = chosenTab(name, choices);
  return h(
    'div.tabs',
    choices.map(([value, label, picture], i) =>
      h(
        'a',
        { href: linkTo({ [name]: i ? value : '' }), 'aria-current': value === current },
        picture && icon(picture),
        label,
      ),
    ),
  );
}

const chosenTab = (name, choices) => (choices.find(([value]) => value === address[name]) ?? choices[0])[0];

async function copyText(text) {
  try {
    await navigator.clipboard.writeText(text);
  } catch {
    throw new Refusal('The browser does not let this page copy. Select the text, and copy it yourself.');
  }
  toast('Copied');
}

const copyButton = (text, what) => iconButton('copy', `Copy ${what}`, () => copyText(text));

/** Lets the person choose files, and hands them to `take`. */
function fileButton(label, take, options = {}) {
  const choose = (event) => event.currentTarget.nextSibling.click();
  const onchange = ({ target }) => {
    const files = [...target.files];
    target.value = '';
    return files.length && take(files);
  };
  return [
    button(label, choose, { icon: 'clip', ...options }),
    h('input', { type: 'file', multiple: true, hidden: true, onchange }),
  ];
}

const INLINE_IMAGE = /\.(png|jpe?g|gif|webp)$/i;

/** Handlers for an element that takes pasted images. They all come as "image.png", so they get names. */
function takesPastedImages(take) {
  return {
    onpaste(event) {
      const images = [...event.clipboardData.files].filter((file) => INLINE_IMAGE.test(file.name));
      // Office programs put a picture of the copied words beside them.
      const words = ['text/plain', 'text/html'].every((type) => event.clipboardData.getData(type).trim());
      if (!images.length || words) return null;
      event.preventDefault();
      const stamp = new Date().toISOString().slice(0, 19).replace(/\D/g, '');
      return take(
        images.map(
          (image, i) =>
            new File([image], `pasted-${stamp}${i ? `-${i + 1}` : ''}${image.name.match(INLINE_IMAGE)[0]}`),
        ),
      );
    },
  };
}
