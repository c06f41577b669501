import { once } from 'node:events';
import { expect, test } from 'vitest';
import { useDesktop } from '#tests/desktop';
import { answerOf, useInternet } from '#tests/internet';
import { extractTitle, stripHtmlToText } from './html-text';
import { webFindTool, webOpenTool } from './tools';

useDesktop();
const internet = useInternet();
const PAGE = 'https://a.example/';
const open = (url = PAGE) => answerOf(webOpenTool, { url });
const find = (text: string, more = {}) => answerOf(webFindTool, { url: PAGE, text, ...more });

test.each([
  ['a<SCRIPT type="x">if (1<2) "<style>"</script >b<style>p{}</style>c', 'a b c'],
  ['<script>open <noscript>x</noscript>end', 'open end'],
  ['<style-guide>kept</style-guide><style>gone</style>', 'kept'],
  ['<p>a</p >\r\n\r\n\r\n\t<div>b<br />c<BR>d</div>', 'a\n\nb\nc\nd'],
  ['1 <> 2 <i>3</i> < 4', '1 <> 2 3 < 4'],
  ['&amp;lt; &amp;#60; &#x1F600;&#0;&#1114111;&#xD800;&nbsp;&copy;', '&lt; < 😀\ufffd &copy;'],
])('the text of %j', (html, text) => {
  expect(stripHtmlToText(html)).toBe(text);
});

test.each([
  ['<TITLE lang="en"> A &amp;\n <b>B</b></title><title>C</title>', 'A & <b>B</b>'],
  ['<title> </title><h1>H</h1>', ''],
  [`<title></title><h1><i>${'h'.repeat(201)}</i></h1>`, 'h'.repeat(200)],
  ['<title>never closed', 'fallback'],
])('the title of %j', (html, title) => {
  expect(extractTitle(html, 'fallback')).toBe(title);
});

test('only the first megabyte of an endless page is read', async () => {
  let hungUp: Promise<unknown> | undefined;
  internet.serve(PAGE, (response) => {
    hungUp = once(response, 'close');
    response.write('x'.repeat(3_000_000));
  });
  expect(await open()).toContain('[truncated — 950000 more chars');
  await hungUp;
});

test('a stopped turn hangs up on a silent server', async () => {
  const turn = new AbortController();
  let hungUp: Promise<unknown> | undefined;
  internet.serve(PAGE, (response) => {
    hungUp = once(response, 'close');
    turn.abort();
  });
  expect(await answerOf(webOpenTool, { url: PAGE }, { signal: turn.signal })).toMatch(/^Error: .*aborted/);
  await hungUp;
});

test('failures are named, and a page about an error is none', async () => {
  expect(await open('nonsense')).toBe('Error: invalid URL — nonsense');
  expect(await open('ftp://a.example/')).toBe('Error: only http/https URLs are supported (got ftp:)');
  expect(await find('x')).toBe(`Error: could not fetch ${PAGE} — Error: web_open failed — HTTP 404 Not Found`);
  internet.serve(PAGE, '<title>Error: ENOENT</title>');
  expect(await webOpenTool.handler({ url: PAGE }, {})).toMatchObject({ status: 'done' });
});

test('web_find shows at most five lines with their neighbours', async () => {
  internet.serve(PAGE, `Word<br>next<br><br>${'word<br>'.repeat(7)}`);
  const subject = `in ${PAGE} (${PAGE})`;
  expect(await find('Word', { case_sensitive: true })).toBe(
    `1 match for "Word" ${subject}:\n\nLine 1:\n>>> Word\nnext`,
  );
  expect((await find('WORD')).split('\n\n')).toEqual([
    `5 matches for "WORD" ${subject}:`,
    'Line 1:\n>>> Word\nnext',
    'Line 4:\n>>> word\nword',
    ...[5, 6, 7].map((line) => `Line ${line}:\nword\n>>> word\nword`),
  ]);
  expect(await find('absent')).toBe(`No matches for "absent" ${subject}`);
});

test('the cache keeps the ten pages that were used last', async () => {
  internet.serve(PAGE, 'text');
  for (let page = 0; page < 10; page++) await open(`${PAGE}${page}`);
  await find('x', { url: `${PAGE}0` });
  await open(`${PAGE}10`);
  internet.requests.length = 0;
  for (const page of [0, 2, 10, 1]) await find('x', { url: `${PAGE}${page}` });
  expect(internet.requests.map(({ url }) => url)).toEqual([`${PAGE}1`]);
});
