// The one way to the server: `served` reads and keeps fresh, `post` changes.

let serverLost = false;
const PROGRAM_STOPPED = 'The program behind this page has stopped. Start it again; what you typed is kept.';

/** The request has reached nobody. */
class NotSent extends Refusal {
  constructor() {
    super(PROGRAM_STOPPED);
  }

  get words() {
    return serverLost ? this.message : 'This was not sent. The program is back: try again.';
  }
}

/** Paths count from the hub's own, unless they begin with "/". */
const apiUrl = (path) => (path.startsWith('/') ? path : `/api/hub/${HUB}/${path}`);

/** For template strings: what is put in stays one segment, or one value of a query. */
const route = (texts, ...values) => String.raw(texts, ...values.map(encodeURIComponent));

/** Decoded piece by piece, so that keys are answered while a large one comes in. */
async function textOf(response) {
  const reader = response.body.pipeThrough(new TextDecoderStream()).getReader();
  let text = '';
  for (let piece = await reader.read(); !piece.done; piece = await reader.read()) text += piece.value;
  return text;
}

/** The text of the answer; a POST when there is a body. */
async function request(path, body) {
  const options = body && {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ actor: actor(), ...body }),
  };
  let response, text;
  try {
    response = await fetch(apiUrl(path), { cache: 'no-store', ...options });
    text = await textOf(response);
  } catch {
    serverLost = true;
    throw new NotSent();
  }
  serverLost = false;
  if (response.ok) return text;
  let reply = {};
  try {
    reply = JSON.parse(text);
  } catch {
    // Its status has to do.
  }
  const field = response.headers.get('X-Tarnvel-Field');
  if (field) reply.field = decodeURIComponent(field);
  throw new Refusal(
    reply.error || `The server answered with status ${response.status}.`,
    reply,
    response.status,
  );
}

/** Sends a change. When it returns, all that is on the screen shows its effect. */
async function post(path, body = {}) {
  const reply = JSON.parse(await request(path, body));
  if (reply.ok === false && reply.error) throw new Refusal(reply.error, reply);
  await refresh();
  return reply;
}

const turns = new Map();

/** Runs `work` when all earlier work of that name has ended, so that it starts from what that has left. */
function inTurn(name, work) {
  const turn = (turns.get(name) ?? Promise.resolve()).then(work, work);
  turns.set(name, turn);
  return turn;
}

const POLL_MS = { live: 1000, usual: 3000, seldom: 30_000 };
/** A large hub is asked less often: the server spends a thirtieth of its time on an open page at most. */
const REST_PER_LOAD = 30;

/** Taking in an answer of more characters holds the page up longer than a key may wait. */
const LARGE_ANSWER = 1_000_000;
const TYPING_PAUSE_MS = 600;
let lastTyped = -Infinity;
addEventListener('input', () => (lastTyped = performance.now()), { capture: true });
const isTyping = () => performance.now() - lastTyped < TYPING_PAUSE_MS;

/** An answer of the server that is kept fresh while the page shows it. */
class Resource {
  data = null;
  refusal = null;
  #text = '';
  #loadedAt = 0;
  /** Of the last two loads. One slow answer, after the computer has slept for instance, does not set the pace. */
  #took = [0, 0];
  #running = null;
  #queued = null;

  constructor(path) {
    this.path = path;
  }

  get due() {
    const { every = POLL_MS.usual, background } = this.options;
    if (document.hidden)
      return background && !this.#running && performance.now() - this.#loadedAt >= POLL_MS.seldom;
    const isMissing = !this.data && !this.refusal;
    const pause =
      serverLost || isMissing ? POLL_MS.live : typeof every === 'function' ? every(this.data) : every;
    const rest = pause > POLL_MS.live ? Math.min(...this.#took) * REST_PER_LOAD : 0;
    return !this.#running && performance.now() - this.#loadedAt >= Math.max(pause, rest);
  }

  /** A load under way may have begun before a change, so another one follows it. Nobody waits for one that is `polled`. */
  load({ polled = false } = {}) {
    if (!this.#running) return (this.#running = this.#fetch(polled).finally(() => (this.#running = null)));
    return (this.#queued ??= this.#running.then(() => {
      this.#queued = null;
      return this.load();
    }));
  }

  async #fetch(polled) {
    const { body, query = () => '', merge = (old, fresh) => fresh, parse = JSON.parse } = this.options;
    const began = performance.now();
    try {
      const text = await request(this.path + query(this.data), body);
      this.#took = [this.#took[1], performance.now() - began];
      while (polled && !this.#queued && text.length > LARGE_ANSWER && isTyping())
        await new Promise((resolve) => setTimeout(resolve, TYPING_PAUSE_MS / 4));
      if (text !== this.#text) this.data = merge(this.data, parse(text));
      this.#text = text;
      this.refusal = null;
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      if (error.status) this.refusal = error;
    } finally {
      this.#loadedAt = performance.now();
      redraw();
    }
  }
}

const resources = new Map();
/** Those that the last drawing of the page asked for. */
let shownResources = new Set();

/**
 * For views: the resource at `path`, whose `data` is null until the first answer. Options: `every`, the pause
 * between loads in milliseconds, or a function of the data; `background`, for what is read in a hidden tab too;
 * `body`, for what is read by a POST; `query` and `merge`, for what is read piece by piece; `parse`, for what is
 * no JSON.
 */
function served(path, options = {}) {
  const key = path + JSON.stringify(options.body ?? '');
  if (!resources.has(key)) resources.set(key, new Resource(path));
  const resource = resources.get(key);
  resource.options = options;
  resource.shownAt = performance.now();
  shownResources.add(resource);
  return resource;
}

/** What `view` makes of a resource's data, once it is there. A later refusal takes no open editor away. */
function loaded({ data, refusal }, view) {
  if (!data && !refusal) return h('div.loading', { role: 'status' }, icon('busy'), 'Loading…');
  // What is wrong with the whole hub, the frame says once.
  const told = data && hub && refusal?.message === served('board').refusal?.message;
  const lead = data ? 'This may be out of date.' : 'This cannot be shown.';
  return [
    refusal && !told && note('danger', h('strong', lead), h('p', capital(refusal.message))),
    data && view(data),
  ];
}

/** Runs a drawing of the page, and loads what it has asked for anew. */
function withResources(drawing) {
  const before = shownResources;
  shownResources = new Set();
  drawing();
  for (const resource of shownResources) if (!before.has(resource)) resource.load();
}

const refresh = () => Promise.all([...shownResources].map((resource) => resource.load()));

/** How long an answer is kept after it was last shown. */
const KEPT_MS = 300_000;

function poll() {
  for (const resource of shownResources) if (resource.due) resource.load({ polled: true });
  for (const [key, resource] of resources) {
    if (!shownResources.has(resource) && performance.now() - resource.shownAt > KEPT_MS)
      resources.delete(key);
  }
}

const MEGABYTE = 1024 ** 2;

/** A file that a person has picked, as the server takes it. */
function encodedFile(file) {
  const { largestFile = Infinity } = hub ?? {};
  return new Promise((resolve, reject) => {
    if (file.size > largestFile * MEGABYTE)
      return reject(new Refusal(`“${file.name}” is too large: a file can have ${largestFile} MB here.`));
    const reader = new FileReader();
    reader.onload = () => resolve({ name: file.name, content_b64: reader.result.replace(/^[^,]*,?/, '') });
    reader.onerror = () => reject(new Refusal(`${file.name} could not be read.`));
    return reader.readAsDataURL(file);
  });
}

const encodedFiles = (files) => Promise.all([...files].map(encodedFile));

const storedFileUrl = (rel) => apiUrl(route`file?rel=${rel}`);
