// The chat: a drawer that every view can open.

let chatOpen = false;
/** The address over which it was opened. */
let chatPlace = '';
const chatCoversView = matchMedia('(max-width: 900px)');
/** The chat that the server is told to forget; it is not asked about any more. */
let endedChat = '';

/** The hub's newest chat with all its events; null without one. */
function currentChat() {
  const id = served('chat').data?.chat;
  return !id || id === endedChat
    ? null
    : served(route`chat/${id}`, {
        ...WHILE_RUNNING,
        background: true,
        query: (chat) => `?after=${chat?.next ?? 0}`,
        merge: (chat, news) => ({ ...news, events: [...(chat?.events ?? []), ...news.events] }),
      }).data;
}

/** In a small window it gives way to what is opened next. */
function uncoverView() {
  if (chatCoversView.matches && location.hash !== chatPlace) chatOpen = false;
}

function toggleChat() {
  chatOpen = !chatOpen;
  chatPlace = location.hash;
  focusOn(chatOpen ? 'chat-message' : 'chat-button');
}

function chatEvent({ kind, text, author, tool }) {
  switch (kind) {
    case 'user':
      return h('div.said', text);
    case 'steer':
      return h('div.said', h('span.faint', `Remark by ${author}`), text);
    case 'text':
      return markdown(text);
    case 'error':
      return note('danger', failureText(text));
    case 'tool':
      return h('details.aside', h('summary', lineWords(text, tool)), h('code', text.replace(/^▸ /, '')));
    default:
      return h('p.aside', withoutEmoji(text));
  }
}

/** Event → how it was drawn last. A long talk is not drawn anew for each letter that one types. */
const drawnEvents = new WeakMap();

function chatLine(event) {
  const last = drawnEvents.get(event);
  // The links to cards show what these are now.
  if (last?.hub === hub) return last.shape;
  const shape = chatEvent(event);
  drawnEvents.set(event, { hub, shape });
  return shape;
}

/** Follows new lines, unless the person has scrolled up to read. */
function followsEnd(name) {
  const view = keep(`end of ${name}`, () => ({ atEnd: true }));
  return {
    onscroll: ({ target }) =>
      (view.atEnd = target.scrollHeight - target.scrollTop - target.clientHeight < 24),
    drawn: (list) => view.atEnd && (list.scrollTop = list.scrollHeight),
  };
}

function freshChatDialog() {
  openDialog({
    title: 'Start afresh?',
    text: 'The assistant forgets this conversation. Cards that it wrote stay.',
    submit: 'Start afresh',
    async work() {
      endedChat = served('chat').data?.chat;
      await post('chat', { reset: true }).finally(() => (endedChat = ''));
    },
  });
}

function chatDrawer() {
  const chat = currentChat();
  const working = isRunning(chat);
  const form = keptForm('chat', { message: '' });
  const send = async ({ message }) => {
    await (working
      ? post(route`chat/${chat.id}/steer`, { text: message })
      : post('chat', { message, chat: chat?.id, ...chosenAgent() }));
    // The person may have typed on.
    form.values.message = form.values.message.replace(message, '');
  };
  const onkeydown = (event) => {
    if (event.key !== 'Enter' || event.shiftKey || event.ctrlKey || event.metaKey) return;
    event.preventDefault();
    event.target.form.requestSubmit();
  };
  const placeholder = working ? 'Add a remark while it works…' : 'Ask about the project, or for a card…';
  return h(
    'aside.chat',
    { 'aria-label': 'Chat' },
    h(
      'header',
      h('h2', 'Chat'),
      iconButton('trash', 'Start afresh', freshChatDialog, { disabled: working }),
      iconButton('close', 'Close the chat', toggleChat),
    ),
    h(
      'div.talk.scroller',
      { role: 'log', tabindex: 0, 'aria-label': 'Conversation', ...followsEnd('chat') },
      chat?.events.length
        ? chat.events.map(chatLine)
        : emptyState(
            'chat',
            'Ask anything about this project',
            'The assistant reads the hub and its code. It can write up a card for you, and changes no code.',
          ),
      working &&
        (chat.question
          ? openQuestions()
              .filter(({ from }) => from === 'Chat')
              .map(({ run }) =>
                h(
                  'div.working',
                  icon('question'),
                  h('p.live', 'It asks you something'),
                  button('Answer', run),
                ),
              )
          : h('div.working', icon('busy'), h('p.live', capital(withoutEmoji(chat.live || 'Working…'))))),
    ),
    formOf(
      '.composer',
      form,
      send,
      refusalOf(form),
      control(form.values, 'message', {
        id: 'chat-message',
        rows: 2,
        required: true,
        'aria-label': 'Message',
        placeholder,
        onkeydown,
      }),
      h(
        'div.actions',
        working ? button('Stop', () => post(route`chat/${chat.id}/stop`), { icon: 'stop' }) : agentPicker(),
        submitButton(form, '', { icon: 'send', 'aria-label': working ? 'Send the remark' : 'Send' }),
      ),
    ),
  );
}
