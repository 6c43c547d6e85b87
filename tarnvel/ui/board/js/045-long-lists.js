// Lists of any length. Only the rows in sight are drawn; two gaps hold the place of those before and after them.

/** Pixels beyond the window: how far rows must reach, and how far they are drawn in a list that is scrolled. */
const REACH = { least: 20, scrolled: 400 };

/** A list that never had more rows is drawn whole, for the browser's search and for screen readers. */
const FEW_ROWS = 16;

/** Which rows of a list are drawn, and how high the others are. */
class Excerpt {
  #first = 0;
  #count;
  #usualHeight;
  #wasLong = false;
  /** By position, of the rows that were drawn once. */
  #heights = [];

  constructor(usualHeight) {
    this.#usualHeight = usualHeight;
    this.#count = Math.ceil(innerHeight / 2 / usualHeight);
  }

  /** The first row to draw and the one after the last, when the list has `length` of them. */
  range(length) {
    this.#wasLong ||= length > FEW_ROWS;
    if (!this.#wasLong) return [0, length];
    const first = Math.max(0, Math.min(this.#first, length - this.#count));
    return [first, Math.min(length, first + this.#count)];
  }

  height(first, end) {
    let sum = 0;
    for (let row = first; row < end; row++) sum += this.#heights[row] || this.#usualHeight;
    return sum;
  }

  /** Measures the drawn `list`, and asks for other rows when its own do not fill the window. */
  follow(list, length) {
    const [first, end] = this.range(length);
    const [top, ...edges] = [...list.children].map((child) => child.getBoundingClientRect().top);
    for (let i = 1; i < edges.length; i++) this.#heights[first + i - 1] = edges[i] - edges[i - 1];

    // A list outside the window keeps the rows at its near end, for the Tab key to reach.
    const passed = Math.max(0, Math.min(-top, this.height(0, length) - innerHeight));
    const seen = Math.max(0, innerHeight - Math.max(0, top));
    // The Tab key needs a row to go on to.
    const spare = list.contains(document.activeElement) ? 1 : 0;
    const rowsWithin = (reach) => [
      Math.max(0, this.#rowAt(passed - reach, length) - spare),
      Math.min(length, this.#rowAt(passed + seen + reach, length) + 1 + spare),
    ];
    const [from, to] = rowsWithin(REACH.least);
    if (first <= from && to <= end) return;
    const [newFirst, newEnd] = rowsWithin(top < 0 ? REACH.scrolled : REACH.least);
    [this.#first, this.#count] = [newFirst, newEnd - newFirst];
    redraw();
  }

  #rowAt(offset, length) {
    let row = 0;
    while (row < length - 1 && (offset -= this.height(row, row + 1)) >= 0) row++;
    return row;
  }
}

/** The element of a long list → what keeps its rows in sight. */
const followers = new WeakMap();

const followLongLists = batched(requestAnimationFrame, () => {
  for (const list of document.querySelectorAll('.long')) followers.get(list)();
});

for (const type of ['scroll', 'focusin']) addEventListener(type, followLongLists, { capture: true });

/** `drawRow` makes one element of an item, about `rowHeight` pixels high. Without items the result is empty. */
function longList(name, items, rowHeight, drawRow) {
  if (!items.length) return [];
  const excerpt = keep(`list ${name}`, () => new Excerpt(rowHeight));
  const [first, end] = excerpt.range(items.length);
  const gap = (key, from, to) => h('div.gap', { key, style: `height: ${excerpt.height(from, to)}px` });
  const drawn = (list) => {
    followers.set(list, () => excerpt.follow(list, items.length));
    followLongLists();
  };
  return [
    h(
      'div.long',
      { key: name, drawn },
      gap('before', 0, first),
      items.slice(first, end).map((item) => drawRow(item)),
      gap('after', end, items.length),
    ),
  ];
}

/** For an element that scrolls: whoever comes back to its view finds it where she left it. */
function keepsPlace(name) {
  const place = keep(`place ${name}`, () => ({ left: 0, top: 0 }));
  return {
    mounted(element) {
      element.scrollTo(place);
      // Not `onscroll`, after which the page would be drawn again.
      element.addEventListener('scroll', () =>
        Object.assign(place, { left: element.scrollLeft, top: element.scrollTop }),
      );
    },
  };
}
