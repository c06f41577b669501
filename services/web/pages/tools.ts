import { cutText, errorMessage, nativeTool } from '#services/base';
import { objectSchema } from '#services/tools';
import { cachedPage, openPage } from './pages';

const MAX_ANSWER_CHARS = 50_000;
const MAX_MATCHES = 5;
const QUOTED_FAILURE_CHARS = 200;

export const webOpenTool = nativeTool<{ url: string }>(
  {
    name: 'web_open',
    title: 'Open webpage',
    description:
      'Fetch an http(s) URL and return its visible text plus the page title. Response body is capped at 1 MB; returned text is capped at 50 KB. The fetched page is cached for follow-up web_find calls.',
    inputSchema: objectSchema(
      {
        url: { type: 'string', description: 'http(s) URL to fetch.' },
        as: {
          type: 'string',
          enum: ['text', 'markdown'],
          description: 'Output format (default text). Markdown is currently rendered the same as text.',
        },
      },
      ['url'],
    ),
    risks: ['network', 'read'],
    requiresApproval: false,
    parallelizable: true,
  },
  async ({ url }, { signal }) => {
    if (!url) return 'Error: web_open requires a `url` string.';
    const { title, text } = await openPage(url, signal);
    const shown = cutText(text, MAX_ANSWER_CHARS);
    const more = text.length - shown.length;
    const note = more > 0 ? `\n\n[truncated — ${more} more chars; use web_find to search the full body]` : '';
    // The title of a page about an error may well begin with "Error:".
    return { result: `${title}\n${url}\n\n${shown}${note}`, status: 'done' };
  },
);

export const webFindTool = nativeTool<{ url: string; text: string; case_sensitive?: boolean }>(
  {
    name: 'web_find',
    title: 'Find in webpage',
    description:
      'Search for substring matches inside a previously fetched page. If the URL is not yet cached, it is fetched first. Returns up to 5 matched lines with one line of context before/after each.',
    inputSchema: objectSchema(
      {
        url: { type: 'string', description: 'http(s) URL previously opened (or to open now).' },
        text: { type: 'string', description: 'Substring to search for.' },
        case_sensitive: { type: 'boolean', description: 'Match case-sensitively. Default false.' },
      },
      ['url', 'text'],
    ),
    risks: ['network', 'read'],
    requiresApproval: false,
    parallelizable: true,
  },
  async ({ url, text, case_sensitive }, { signal }) => {
    if (!url || !text) return 'Error: web_find requires `url` and `text` arguments.';
    const unfetched = (error: unknown) => {
      throw new Error(`could not fetch ${url} — ${cutText(`Error: ${errorMessage(error)}`, QUOTED_FAILURE_CHARS)}`);
    };
    const page = cachedPage(url) ?? (await openPage(url, signal).catch(unfetched));
    const blocks = findLines(page.text, text, case_sensitive);
    const subject = `for "${text}" in ${page.title} (${url})`;
    if (blocks.length === 0) return `No matches ${subject}`;
    return [`${blocks.length} ${blocks.length === 1 ? 'match' : 'matches'} ${subject}:`, ...blocks].join('\n\n');
  },
);

/** The first lines that hold `sought`, each with its number and its neighbours. */
function findLines(text: string, sought: string, caseSensitive = false): string[] {
  const fold = (any: string) => (caseSensitive ? any : any.toLowerCase());
  const wanted = fold(sought);
  const lines = text.split('\n');
  const blocks: string[] = [];
  for (const [at, line] of lines.entries()) {
    if (!fold(line).includes(wanted)) continue;
    const block = [`Line ${at + 1}:`, lines[at - 1], `>>> ${line}`, lines[at + 1]];
    blocks.push(block.filter((one) => one?.trim()).join('\n'));
    if (blocks.length === MAX_MATCHES) break;
  }
  return blocks;
}
