// Markdown becomes elements, never HTML: whatever a card holds, it can run nothing and load nothing.

const STORED_FILES = 'cards/_files/';
const DOCS_FOLDER = 'docs/';
const HTML_COMMENT = /<!--[^]*?-->/g;
/** What the templates leave for somebody to fill in. */
const TEMPLATE_HINT = /^<([^<>=!][^<>=]* [^<>=]*)>$/;
const MARKDOWN_OPTIONS = { gfm: true, mangle: false };

const entityParser = new DOMParser();

/** The parser hands texts out with entities. Only these are ever read as HTML, one by one. */
function decoded(text) {
  return text.replace(/&#?\w{1,32};/g, (entity) =>
    keep(
      `entity ${entity}`,
      () => entityParser.parseFromString(`<p>${entity}`, 'text/html').body.textContent,
    ),
  );
}

/** The hub's file that a link in the file `from` leads to; "" for any other place. */
function hubFileAt(href, from) {
  try {
    // A card that was moved to another depth still means the same files.
    const url = new URL(
      href.replace(/^(\.\.\/)+_files\//, `/${STORED_FILES}`),
      `hub://hub/${from.split('/').map(encodeURIComponent).join('/')}`,
    );
    return url.protocol === 'hub:' && url.host === 'hub' ? decodeURIComponent(url.pathname.slice(1)) : '';
  } catch {
    return '';
  }
}

const outsideLink = (href, ...children) =>
  h('a', { href, target: '_blank', rel: 'noopener noreferrer' }, children);

const CARD_KEY = /\b([A-Z][A-Z0-9]{0,9}-\d+)\b/;

/** No link can hold another one. */
let isInLink = false;

/** The keys of cards in a text become links. */
function linkedKeys(text) {
  const pieces = hub && !isInLink ? text.split(CARD_KEY) : [text];
  return pieces.map((piece, i) => {
    const card = i % 2 ? cardOf(piece) : null;
    if (!card) return piece;
    const onclick = (event) => {
      if (event.ctrlKey || event.metaKey || event.shiftKey) return;
      event.preventDefault();
      openCard(card.key);
    };
    const title = dotted(card.task, card.statusName);
    return h(
      'a.card-link',
      { href: route`#card=${card.key}`, title, onclick },
      icon(cardIcon(card)),
      card.key,
    );
  });
}

/** What somebody has written may lead to a card, but never begin a decision about it. */
function withoutDecision(href) {
  const start = href.indexOf('#') + 1;
  const entries = new URLSearchParams(href.slice(start));
  if (!start || !entries.has('card')) return href;
  for (const name of ['do', 'by', 'note']) entries.delete(name);
  return href.slice(0, start) + entries;
}

function markdownLink(target, children, from) {
  const href = withoutDecision(target);
  // An anchor within the text is no address of this page: following it would close what is being read.
  if (href.startsWith('#')) return href.includes('=') ? h('a', { href }, children) : children;
  if (/^(https?|mailto):/i.test(href)) return outsideLink(href, children);
  const rel = hubFileAt(href, from);
  if (rel.startsWith(DOCS_FOLDER) && rel.endsWith('.md'))
    return h('a', { href: route`#view=knowledge&doc=${rel.slice(DOCS_FOLDER.length)}` }, children);
  return rel.startsWith(STORED_FILES) ? outsideLink(storedFileUrl(rel), children) : children;
}

function markdownImage(token, from) {
  const rel = hubFileAt(token.href, from);
  const alt = decoded(token.text);
  if (rel.startsWith(STORED_FILES) && INLINE_IMAGE.test(rel)) {
    const picture = h('img.picture', { src: storedFileUrl(rel), alt: alt || baseName(rel), loading: 'lazy' });
    return isInLink ? picture : outsideLink(storedFileUrl(rel), picture);
  }
  return markdownLink(token.href, alt || token.href, from);
}

function markdownTable(token, from) {
  const cells = (tag, row) =>
    row.map((cell, i) =>
      h(tag, { style: `text-align: ${token.align[i] ?? 'left'}` }, fromTokens(cell.tokens, from)),
    );
  return h(
    'div.scrolls',
    { tabindex: 0 },
    h(
      'table',
      h('thead', h('tr', cells('th', token.header))),
      h(
        'tbody',
        token.rows.map((row) => h('tr', cells('td', row))),
      ),
    ),
  );
}

function markdownItem(item, from) {
  const box =
    item.task &&
    h(
      'span.box',
      { role: 'img', 'aria-label': item.checked ? 'done' : 'open' },
      item.checked && icon('check'),
    );
  return h(item.task ? 'li.task' : 'li', box, fromTokens(item.tokens, from));
}

function fromToken(token, from) {
  const inner = () => (token.tokens ? fromTokens(token.tokens, from) : decoded(token.text));
  const hint = ['paragraph', 'text', 'html'].includes(token.type) && token.raw.trim().match(TEMPLATE_HINT);
  if (hint && !('inLink' in token)) return h(token.type === 'text' ? 'em.hint' : 'p.hint', capital(hint[1]));
  switch (token.type) {
    case 'paragraph':
      return h('p', inner());
    case 'heading':
      return h(`h${Math.min(token.depth + 2, 6)}`, inner());
    case 'blockquote':
    case 'strong':
    case 'em':
    case 'del':
      return h(token.type, inner());
    case 'br':
    case 'hr':
      return h(token.type);
    case 'text':
      return token.tokens ? inner() : linkedKeys(decoded(token.text));
    case 'escape':
      return inner();
    case 'codespan':
      return h('code', decoded(token.text));
    case 'code':
      return h('pre', { tabindex: 0 }, h('code', token.text));
    case 'list':
      return h(
        token.ordered ? 'ol' : 'ul',
        { start: token.start || null, dir: 'auto' },
        token.items.map((item) => markdownItem(item, from)),
      );
    case 'table':
      return markdownTable(token, from);
    case 'link': {
      isInLink = true;
      const children = inner();
      isInLink = false;
      return markdownLink(decoded(token.href), children, from);
    }
    case 'image':
      return markdownImage(token, from);
    case 'html': {
      const text = token.raw.replace(HTML_COMMENT, '');
      return 'inLink' in token ? text : text.trim() && h('p.verbatim', text.trim());
    }
    default:
      return null;
  }
}

const fromTokens = (tokens, from) => tokens.map((token) => fromToken(token, from));

const MARKDOWN_CACHE_SIZE = 500;
const markdownCache = new Map();
/** The state of the hub in which the links to cards were made. */
let markdownHub = null;

function parsedMarkdown(lexer, text, from) {
  if (markdownHub !== hub) markdownCache.clear();
  markdownHub = hub;
  const key = `${lexer} ${from} ${text}`;
  if (!markdownCache.has(key)) {
    if (markdownCache.size >= MARKDOWN_CACHE_SIZE) markdownCache.clear();
    try {
      markdownCache.set(key, fromTokens(marked.Lexer[lexer](text, { ...MARKDOWN_OPTIONS }), from));
    } catch {
      // Nested beyond reason: the words are still worth reading.
      markdownCache.set(key, h('span.verbatim', text));
    }
  }
  return markdownCache.get(key);
}

/** `from` is the hub's file in which the text stands, for its links. */
const markdown = (text, from = '') => h('div.prose', parsedMarkdown('lex', text, from));
const markdownLine = (text, from = '') => parsedMarkdown('lexInline', text, from);
