// What has not reached the team yet: one quiet line, and two ways to share it.

/** The commands name the hub's folder and its files: other work may lie where the agent begins. */
const shareRequest = ({ commands, notes }) =>
  [
    'Share the changes of this hub with the team, and nothing else: commit what belongs together, with messages that say why, pull, and push. Never rebase, stash or abort: that hides or deletes words. Ask me before you choose between two versions of a text, and before you push commits that hold more than this hub.',
    commands.length > 0 && `With one commit for all, it is this:\n\n    ${commands.join('\n    ')}`,
    ...notes,
  ]
    .filter(Boolean)
    .join('\n\n');

function sharingDialog() {
  openDialog({
    title: 'Only on this computer',
    text: 'The others do not see these changes yet. They reach them through git.',
    wide: true,
    fields: (form, close) => {
      const { unshared } = hub;
      if (!unshared) return note('success', 'Everything is shared.');
      const { commands, notes } = unshared;
      const ask = async (values, goOn) => {
        const { job } = await startJob('jobs', { message: shareRequest(unshared) });
        close();
        if (job) goOn({ view: 'agent', job, card: '' });
      };
      return [
        h(
          'div.actions',
          foundAgents()?.length > 0
            ? workButton(form, 'Let the agent share them', ask, { icon: 'agent', kind: 'primary' })
            : agentNotice(),
        ),
        commands.length > 0 &&
          h(
            'div.field',
            h('p.faint', 'Or run this in a terminal:'),
            h(
              'div.commands',
              h('pre', { tabindex: 0 }, commands.join('\n')),
              copyButton(commands.join('\n'), 'the commands'),
            ),
          ),
        notes.map((text) => note('warning', text)),
      ];
    },
  });
}

/** Git does not work here, and cannot tell what is shared. */
function gitDialog() {
  openDialog({
    title: 'Nothing can be shared',
    wide: true,
    fields: () => hub.unshared?.notes.map((text) => note('danger', text)),
  });
}

function unsharedLine() {
  if (!hub.unshared) return false;
  const count = hub.unshared.changes + hub.unshared.commits;
  return h(
    'button.place.unshared',
    { type: 'button', onclick: count > 0 ? sharingDialog : gitDialog },
    icon('upload'),
    h(
      'span',
      count > 0
        ? `${counted(count, 'change is', 'changes are')} only on this computer`
        : 'Nothing can be shared',
    ),
  );
}
