// A new hub on a machine without an agent: each view says what belongs there, and offers the first step.
import { journey } from './board.js';

journey(
  'the views of a new hub, on a machine without an agent',
  { example: false, agent: false },
  async (board) => {
    await board.tour('empty', [
      ['hubs', '', 'Welcome to Dovrask'],
      ['wizard', 'view=new', 'What kind of work is it?'],
    ]);
    const made = await fetch(new URL('/api/hubs', board.url), {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({
        base_dir: board.machine.path('home'),
        answers: { id: 'garden', name: 'Garden', pack: 'software' },
      }),
    });
    const { guid } = await made.json();
    await board.page.goto(new URL(`/hub/${guid}`, board.url).href);
    await board.tour('empty', [
      ['board', '', 'What shall be built first?'],
      ['plan', 'view=plan', 'Plan the project'],
      ['agent', 'view=agent', 'No agent on this computer yet'],
      ['knowledge', 'view=knowledge', 'No pages yet'],
      ['material', 'view=knowledge&tab=material', 'No material yet.'],
      ['files', 'view=files', 'Nothing was uploaded yet.'],
      ['releases', 'view=releases', 'No releases yet'],
      ['new release', 'view=releases&release=%2B', 'No card was finished in this period.'],
      ['settings', 'view=settings', 'There are no sections yet.'],
      ['workflow', 'view=settings&tab=workflow', 'Allowed moves'],
      ['task types', 'view=settings&tab=types', 'What kind of work a card is'],
      ['labels', 'view=settings&tab=labels', 'There are no labels yet.'],
      ['rules', 'view=settings&tab=rules', 'Rules of this project'],
      ['chat', '', 'Ask anything about this project', 'Chat'],
    ]);
    await board.goTo('view=knowledge');
    await board.press('Build knowledge');
    await board.tryDialog('first knowledge');
    await board.press('New story');
    await board.tryDialog('first story', { Title: 'Water the beans' });
  },
);
