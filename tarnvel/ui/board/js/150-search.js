// The one search: it filters the board while one types, and lists below itself what else has these words.

const HITS_SHOWN = 4;

/** Whether the list stands below the field, and the place of the hit that Enter opens. */
const search = { open: false, at: 0 };

const wordsOf = (text) => text?.toLowerCase().split(/\s+/).filter(Boolean) ?? [];
const hasWords = (text, words) => words.every((word) => text.toLowerCase().includes(word));

/** The text in pieces, of which those that were searched for are marked. */
function markWords(text, words) {
  const escaped = words.map((word) => word.replace(/[.*+?^${}()|[\]\\]/g, '\\$&'));
  return text
    .split(new RegExp(`(${escaped.join('|')})`, 'gi'))
    .map((piece, i) => (i % 2 ? h('mark', piece) : piece));
}

/** The first few that are not finished; finished ones only where there are no others. */
function firstOpen(cards, besides) {
  const isDone = (card) =>
    card.node ? isFinished(hub.groupOf.get(card.key)?.stats ?? {}) : card.bucket === 'done';
  const found = [[], []];
  for (const card of cards) {
    if (found[0].length === HITS_SHOWN) break;
    const group = found[Number(isDone(card))];
    if (card !== besides && group.length < HITS_SHOWN && !isShadowed(card)) group.push(card);
  }
  return found.flat().slice(0, HITS_SHOWN);
}

/** The stories and epics, each with the text in which is searched. */
const nodeTexts = () =>
  derived('node texts', [hub], () =>
    hub.cards.filter(({ node }) => node).map((node) => [node, `${node.key} ${node.task}`.toLowerCase()]),
  );

/** The views and their tabs that have the words, and the dashboards. */
function placeHits(words) {
  const dashboards = { icon: 'chart', title: 'Dashboards', run: openDashboards };
  const ofView = ({ name, title, icon: picture, also = '', tabs: parts = [] }) => {
    const to = { view: name === 'board' ? '' : name, tab: '', card: '' };
    if (hasWords(`${title} ${also}`, words)) return [{ icon: picture, title, to }];
    return parts
      .filter(([, label, , others = '']) => hasWords(`${title} ${label} ${others}`, words))
      .map(([tab, label]) => ({ icon: picture, title: label, note: title, to: { ...to, tab } }));
  };
  return [...VIEWS.flatMap(ofView), ...(hasWords(dashboards.title, words) ? [dashboards] : [])];
}

/** Groups of hits, { title, hits: [{ icon, key, title, note, to | run }] }, the best first. */
function searchHits() {
  const { data: docs } = served('docs', { every: POLL_MS.seldom });
  const { q } = address;
  const words = wordsOf(q);
  const cards = filteredCards();
  // A team may have its own word for them, of which nobody knows the plural.
  const nodeTitle = innerTier()?.label === 'Story' ? 'Stories' : innerTier()?.label;
  return derived('hits', [cards, docs, q, address.view], () => {
    const ofCard = (card) => ({
      icon: cardIcon(card),
      key: card.key,
      title: card.task,
      note: card.node ? doneText(hub.groupOf.get(card.key)?.stats) : card.statusName,
      to: { card: card.key },
    });
    const nodes = nodeTexts()
      .filter(([, text]) => words.every((word) => text.includes(word)))
      .map(([node]) => node);
    const named = cardOf(q.trim());
    const pages = docs
      ? docsFiles(docs.tree).filter(({ path, title = '' }) => hasWords(`${title} ${path}`, words))
      : [];
    const titled = cards.filter(({ task }) => hasWords(task, words));
    const elsewhere = address.view && cards.length > 0;
    return [
      { title: 'This key', hits: named ? [ofCard(named)] : [] },
      { title: nodeTitle, hits: firstOpen(nodes, named).map(ofCard) },
      { title: 'Cards', hits: firstOpen(titled.length ? titled : cards, named).map(ofCard) },
      {
        title: 'Knowledge',
        hits: pages.map(({ path, title }) => ({
          icon: 'book',
          title: title ?? baseName(path),
          note: title && path,
          to: { view: 'knowledge', tab: '', doc: path, card: '' },
        })),
      },
      { title: 'Go to', hits: placeHits(words) },
      {
        title: 'Do',
        hits: [
          elsewhere && {
            icon: 'board',
            title: `Show ${counted(cards.length, 'card')} with “${q}” on the board`,
            to: { q, view: '', card: '' },
          },
          innerTier() && {
            icon: 'plus',
            title: `New ${innerTier().label.toLowerCase()} “${q}”`,
            run: () => newNodeDialog({ title: q }),
          },
        ].filter(Boolean),
      },
    ]
      .map((group) => ({ ...group, hits: group.hits.slice(0, HITS_SHOWN) }))
      .filter((group) => group.hits.length);
  });
}

function openHit(hit) {
  search.open = false;
  document.activeElement.blur();
  // What was searched for is found: the board shows everything again.
  go({ q: '', ...hit.to });
  return hit.run?.();
}

function hitList(groups) {
  const words = wordsOf(address.q);
  const all = groups.flatMap((group) => group.hits);
  const line = (hit) => {
    const at = all.indexOf(hit);
    return h(
      'div.hit',
      {
        key: `${hit.key ?? ''} ${hit.title}`,
        id: `hit-${at}`,
        role: 'option',
        'aria-selected': at === search.at,
        onclick: () => openHit(hit),
        onpointermove: () => (search.at = at),
      },
      icon(hit.icon),
      hit.key && h('span.key', hit.key),
      h('span.grows', hit.to ? markWords(hit.title, words) : hit.title),
      hit.note && h('span.faint', hit.note),
    );
  };
  return h(
    'div.hits',
    {
      id: 'hits',
      role: 'listbox',
      'aria-label': 'Found',
      // The field keeps the focus.
      onpointerdown: (event) => event.preventDefault(),
    },
    groups.map(({ title, hits }) =>
      h(
        'div',
        { key: title, role: 'group', 'aria-label': title },
        h('div.heading', { 'aria-hidden': true }, title),
        hits.map(line),
      ),
    ),
    h(
      'footer',
      { 'aria-hidden': true },
      [
        ['↑', '↓', 'choose'],
        ['Enter', 'open'],
        ['Esc', 'close'],
      ].map((keys) => h('span', keys.slice(0, -1).map(keyCap), keys.at(-1))),
    ),
  );
}

function searchField() {
  const groups = search.open && address.q?.trim() ? searchHits() : [];
  const hits = groups.flatMap((group) => group.hits);
  search.at = Math.min(search.at, Math.max(0, hits.length - 1));
  const onkeydown = (event) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step && hits.length) {
      event.preventDefault();
      search.at = (search.at + step + hits.length) % hits.length;
      afterDrawing.push(() =>
        document.getElementById(`hit-${search.at}`)?.scrollIntoView({ block: 'nearest' }),
      );
    } else if (event.key === 'Enter' && hits.length) {
      event.preventDefault();
      return openHit(hits[search.at]);
    } else if (event.key === 'Escape') {
      event.preventDefault();
      if (search.open) search.open = false;
      else if (address.q) go({ q: '' }, { replace: true });
      else event.target.blur();
    }
    return null;
  };
  return h(
    'div.search',
    icon('search'),
    control({ q: address.q }, 'q', {
      id: 'search',
      type: 'text',
      role: 'combobox',
      'aria-label': 'Search',
      'aria-autocomplete': 'list',
      'aria-expanded': hits.length > 0,
      'aria-controls': 'hits',
      'aria-activedescendant': hits.length ? `hit-${search.at}` : null,
      placeholder: 'Search',
      changed(q) {
        Object.assign(search, { open: true, at: 0 });
        go({ q }, { replace: true });
      },
      onkeydown,
      onfocus: () => (search.open = true),
      onblur: () => (search.open = false),
    }),
    keyCap('/'),
    hits.length > 0 && hitList(groups),
  );
}
