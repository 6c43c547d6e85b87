// Numbers, lists and the server's texts, as a person would say them.

function groupBy(items, keyOf) {
  const groups = new Map();
  for (const item of items) {
    const key = keyOf(item);
    if (groups.has(key)) groups.get(key).push(item);
    else groups.set(key, [item]);
  }
  return groups;
}

const unique = (items) => [...new Set(items)];
const sameName = (a, b) => a.trim().toLowerCase() === b.trim().toLowerCase();

function toggle(set, item, on = !set.has(item)) {
  set[on ? 'add' : 'delete'](item);
}

const capital = (text) => text.charAt(0).toUpperCase() + text.slice(1);
/** "12,345.6". `toLocaleString` is too slow for what every tile shows. */
const numberText = (number) => String(number).replace(/\B(?=(\d{3})+\b)/g, ',');
const counted = (count, one, many = `${one}s`) => `${numberText(count)} ${count === 1 ? one : many}`;
const hoursText = (hours) => `${numberText(hours < 100 ? Math.round(hours * 10) / 10 : Math.round(hours))} h`;
const baseName = (path) => path.split(/[\\/]/).filter(Boolean).pop() ?? path;
const slugOf = (text) =>
  text
    .toLowerCase()
    .normalize('NFKD')
    .replace(/\p{M}/gu, '')
    .match(/[a-z0-9]+/g)
    ?.join('-') ?? '';

/** "Saved", "Saved · 3 cards": the pieces that there are. */
const dotted = (...pieces) => pieces.filter(Boolean).join(' · ');

function sizeText(bytes) {
  if (bytes < 1024) return counted(bytes, 'byte');
  return bytes < 1024 ** 2 ? `${Math.round(bytes / 1024)} KB` : `${(bytes / 1024 ** 2).toFixed(1)} MB`;
}

/** "4:07", "1:04:07". */
function durationText(seconds) {
  const whole = Math.max(0, Math.floor(seconds));
  const [hours, minutes] = [Math.floor(whole / 3600), Math.floor(whole / 60) % 60];
  const two = (number) => String(number).padStart(2, '0');
  return `${hours ? `${hours}:${two(minutes)}` : minutes}:${two(whole % 60)}`;
}

const DAY_MS = 86_400_000;

/** The one style for dates: "today", "yesterday", else the day as it is stored. */
function dayText(date, today = new Date().toLocaleDateString('sv')) {
  const day = String(date ?? '').slice(0, 10);
  return ['today', 'yesterday'][(Date.parse(today) - Date.parse(day)) / DAY_MS] ?? day;
}

const secondsNow = () => Date.now() / 1000;

/** Without the picture that a heading or a label of the hub begins with. */
const withoutEmoji = (text) => text.replace(/^[\p{Extended_Pictographic}\uFE0F\u200D\s]+/u, '') || text;

/** Why a job failed, without the name of the error's type. */
const failureText = (error) => capital(error.replace(/^[A-Z]\w*(Error|Exception|Exists): /, ''));

const MOST_COMPARED = 4_000_000;

/** The text in pieces [piece, whether the `other` text lacks it], word by word. */
function wordsApart(text, other) {
  const [words, others] = [text, other].map((all) => all.match(/\s+|[^\s]+/g) ?? []);
  if (words.length * others.length > MOST_COMPARED) return [[text, false]];
  // The longest common run of words from each place on.
  const common = Array.from({ length: words.length + 1 }, () => new Uint32Array(others.length + 1));
  for (let i = words.length - 1; i >= 0; i--) {
    for (let j = others.length - 1; j >= 0; j--) {
      common[i][j] =
        words[i] === others[j] ? common[i + 1][j + 1] + 1 : Math.max(common[i + 1][j], common[i][j + 1]);
    }
  }
  const pieces = [];
  for (let i = 0, j = 0; i < words.length; i++) {
    while (j < others.length && words[i] !== others[j] && common[i][j + 1] >= common[i + 1][j]) j++;
    const isNew = words[i] !== others[j];
    if (!isNew) j++;
    if (pieces.at(-1)?.[1] === isNew) pieces.at(-1)[0] += words[i];
    else pieces.push([words[i], isNew]);
  }
  return pieces;
}
