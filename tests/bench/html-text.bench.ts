// HTML to text for one megabyte, the most that is read of a page.

import { extractTitle, stripHtmlToText } from '../../services/web/pages/html-text';
import { figure, measure } from './figures';

/**
 * A length that does not divide evenly falls slightly short: 9 characters are repeated 111,111
 * times, which makes 999,999.
 */
const megabyteOf = (piece: string) => piece.repeat(1_000_000 / piece.length);

/**
 * Openings without an end and long runs of blanks are costly for a parser that searches ahead
 * again from each start.
 */
const HOSTILE_PAGES = [
  ...['<', '<>', '<a ', '<script', '<script>', '<style></style>', '</script ', '<title>', '<h1>', '&#1', '\n '].map(
    megabyteOf,
  ),
  ...['<br', '</p', '<script></script', '<title>', '<h1>'].map((start) => start + megabyteOf(' ')),
  `&#${megabyteOf('1')}`,
  `${megabyteOf('<')}>`,
  `<h1>${megabyteOf('<')}</h1>`,
];

async function msFor(html: string): Promise<number> {
  // Both functions read the same text, so a slow case in either of them shows.
  return (await measure(() => [extractTitle(html, ''), stripHtmlToText(html)])).ms;
}

figure(
  'HTML to text, 1 MB of ordinary markup',
  await msFor(megabyteOf('<p class="a">Some <b>text</b> &amp; more</p>\n')),
  'ms',
);

let slowest = 0;
for (const html of HOSTILE_PAGES) slowest = Math.max(slowest, await msFor(html));
figure(
  'HTML to text, 1 MB of hostile input',
  slowest,
  'ms',
  `the slowest of ${HOSTILE_PAGES.length} kinds; aim: under 1 s`,
);
