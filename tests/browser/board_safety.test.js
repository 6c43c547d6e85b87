// Whatever a card holds, the page runs nothing and loads nothing.
import assert from 'node:assert/strict';
import { journey } from './board.js';

const HOSTILE = `## Hostile <img src=x onerror="window.hacked=1">

A List<string> and a \`Map<K, V>\` &amp; "quotes". <script>window.hacked = 2</script> <!-- unseen -->

<iframe src="http://tracker.example/frame"></iframe>

<style>body { display: none }</style>

[run](javascript:window.hacked=3) [coded](&#106;avascript:window.hacked=4) [data](data:text/html,x) <javascript:window.hacked=5>
![far](http://tracker.example/pixel.png) ![near](//tracker.example/pixel.png) ![route](/api/ping?x.png) ![up](../../../../tarnvel.yml)
[fine](https://example.org/page) [anchor](#deep)

| a | <b onmouseover="window.hacked=6">b</b> |
|---|---|
| - [x] | ${'>'.repeat(20)} |

- [x] ticked

## Deep

${'>'.repeat(20_000)} at the bottom

`;

journey('a hostile card runs nothing and loads nothing', {}, async (board, page) => {
  board.edit(board.cardFile('TS-14'), (text) =>
    text
      .replace('## Progress log', `${HOSTILE}## Progress log`)
      .replace(/task: .*/, 'task: "<img src=x onerror=window.hacked=7>"'),
  );
  const requested = [];
  page.on('request', (request) => request.resourceType() !== 'fetch' && requested.push(request.url()));
  await board.tile('TS-14').getByText('<img src=x').click();
  await board.sees('A List<string> and a Map<K, V> & "quotes".', board.panel);
  await board.sees('at the bottom', board.panel);
  await board.inspect('hostile card');

  assert.equal(await board.panel.locator('script, iframe, style, img, b').count(), 0);
  const links = await board.panel
    .locator('.prose a:not(.card-link)')
    .evaluateAll((all) => all.map((link) => link.href));
  assert.deepEqual(links, ['http://tracker.example/pixel.png', 'https://example.org/page']);
  assert.doesNotMatch(await board.panel.innerText(), /unseen/);
  assert.equal(await page.evaluate(() => window.hacked), undefined);
  assert.deepEqual(
    requested.filter(
      (url) => !url.startsWith('data:') && !url.includes('/assets/') && !url.includes('/hub/'),
    ),
    [],
  );
});
