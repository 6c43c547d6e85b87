// Choosing a person: by face, oneself first. Half a name makes nobody new.

const isSelf = (name) => sameName(name, actor());

/** All who have cards, and oneself. */
function peopleChoices() {
  const self = hub.people.find(isSelf) ?? actor();
  return unique([self, ...hub.people]).filter(Boolean);
}

/** A button that shows `current` and hands the person that is chosen to `choose`; "" is nobody. */
function personButton(current, choose, { label, nobody = 'Nobody', ...props }) {
  const entry = (name) => ({
    label: isSelf(name) ? `${name} (you)` : name,
    face: name,
    checked: name === current,
    run: () => choose(name),
  });
  const other = () =>
    askFor({
      title: `${label}: somebody else`,
      label: 'Name',
      submit: 'Choose',
      // The dialog closes at once; what follows is told as for the others.
      work: (name) => void carryOut(() => choose(name.trim())),
    });
  const entries = () => [
    peopleChoices().map(entry),
    { label: nobody, icon: 'person', checked: !current, run: () => choose('') },
    { label: 'Somebody else…', icon: 'plus', run: other },
  ];
  return button(current ? [avatar(current), h('span', current)] : h('span.faint', nobody), null, {
    'aria-label': `${label}: ${current || nobody}`,
    ...props,
    ...opensMenu(entries),
  });
}

/** The same as a field of a form. */
function personField(form, name, label, { values = form.values, ...options } = {}) {
  const id = `${form.id}-${name}`;
  const choose = (person) => {
    values[name] = person;
    focusOn(id);
  };
  return h(
    'div.field',
    { key: name },
    h('span.name', { 'aria-hidden': true }, label),
    personButton(values[name] ?? '', choose, { id, label, ...options }),
    refusalOf(form, name),
  );
}
