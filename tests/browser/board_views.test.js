// Every view and the main dialogs: free of barriers in light and dark, and no wider than a telephone.
import assert from 'node:assert/strict';
import { journey } from './board.js';
import { barriers } from './support.js';

/** Name, address, a text that shows when it is drawn, and buttons to press before that. */
const SIGHTS = [
  ['board', '', 'Waiting for you'],
  ['list', 'layout=list', 'Lend without the paper book'],
  ['no match', 'q=zebra', 'No card matches'],
  ['card in review', 'card=TS-5', 'Handed over by tomas'],
  ['send back', 'card=TS-5', 'What has to change?', 'Send back'],
  ['card menu', 'card=TS-7', 'Edit the whole text…', 'More actions'],
  ['changed story', 'card=TS-15', 'Nobody has checked them yet'],
  ['draft', 'card=TS-19', 'Nobody works on a draft.'],
  ['new story', 'view=board', 'Kept word for word', 'New story'],
  ['hierarchy', 'view=hierarchy', 'Members help themselves'],
  ['plan', 'view=plan', 'Add to one section'],
  ['agent', 'view=agent', 'First prompt'],
  ['knowledge', 'view=knowledge', 'Show as text'],
  ['material', 'view=knowledge&tab=material', 'Your material'],
  ['files', 'view=files&root=repo:toolshed', 'loans.py'],
  ['releases', 'view=releases', 'No releases yet'],
  ['new release', 'view=releases&release=%2B', 'Keep loans in a table'],
  ['settings', 'view=settings', 'Open in an editor'],
  ['workflow', 'view=settings&tab=workflow', 'Allowed moves'],
  ['task types', 'view=settings&tab=types', 'What kind of work a card is'],
  ['labels', 'view=settings&tab=labels', 'For finding cards again'],
  ['rules', 'view=settings&tab=rules', 'Rules of this project'],
  ['chat', 'view=board', 'Ask anything about this project', 'Chat'],
];
const HOME_SIGHTS = [
  ['hubs', '', 'Your hubs'],
  ['wizard', 'view=new', 'What kind of work is it?'],
];

function tour(name, pageOptions, faultsOf) {
  journey(name, { reducedMotion: 'reduce', ...pageOptions }, async (board, page) => {
    const faults = [];
    const visit = async ([sight, address, text, ...buttons]) => {
      await board.goTo(address);
      for (const button of buttons) await board.press(button);
      await board.sees(text);
      await page.locator('.loading').waitFor({ state: 'detached' });
      await board.picture(`${name} ${sight}`);
      faults.push(...(await faultsOf(page)).map((fault) => `${sight}: ${fault}`));
      if (buttons.length) await page.keyboard.press('Escape');
    };
    for (const sight of SIGHTS) await visit(sight);
    await page.goto(new URL('/', board.url).href);
    for (const sight of HOME_SIGHTS) await visit(sight);
    assert.deepEqual(faults, []);
  });
}

/** The page, and what is to be read from top to bottom. Lanes and tables may scroll by themselves. */
const tooWide = (page) =>
  page
    .locator('html, body, .bar, .rail, .scroller, dialog')
    .evaluateAll((all) =>
      all
        .filter((element) => element.scrollWidth > element.clientWidth)
        .map((element) => `${element.tagName} ${element.className}`),
    );

tour('light', { colorScheme: 'light' }, barriers);
tour('dark', { colorScheme: 'dark' }, barriers);
tour('narrow', { viewport: { width: 390, height: 800 } }, tooWide);
