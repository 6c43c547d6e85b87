// What has not reached the team yet: one quiet line, and two ways to share it.

const SHARE_REQUEST =
  'Share the changes of this hub with the team: commit what belongs together, with messages that say why, run `git pull --no-rebase --ff --no-edit`, and push. Never rebase, stash or abort: that hides or deletes words. Ask me before you choose between two versions of a text, and before you push commits that hold more than this hub.';

function sharingDialog() {
  openDialog({
    title: 'Only on this computer',
    text: 'The others do not see these changes yet. They reach them through git.',
    wide: true,
    fields: (form, close) => {
      const { commands = [], notes = [] } = hub.unshared ?? {};
      const ask = async (values, goOn) => {
        const { job } = await startJob('jobs', { message: SHARE_REQUEST });
        close();
        if (job) goOn({ view: 'agent', job, card: '' });
      };
      if (!hub.unshared) return note('success', 'Everything is shared.');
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

function unsharedLine() {
  const { changes = 0, commits = 0 } = hub.unshared ?? {};
  const count = changes + commits;
  return (
    count > 0 &&
    h(
      'button.place.unshared',
      { type: 'button', onclick: sharingDialog },
      icon('upload'),
      h('span', `${counted(count, 'change is', 'changes are')} only on this computer`),
    )
  );
}
