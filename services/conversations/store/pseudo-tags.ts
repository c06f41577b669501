const SHELL_TAGS = ['bash', 'tool', 'run', 'shell', 'execute', 'command', 'terminal'];
const OUTPUT_TAGS = ['output', 'result', 'stdout', 'stderr'];
const TAG = new RegExp(`<(/?)(${[...SHELL_TAGS, ...OUTPUT_TAGS].join('|')})>`, 'gi');

interface Range {
  start: number;
  end: number;
}

interface PseudoTagMatch extends Range {
  language: 'bash' | 'text';
  body: string;
}

/** Turns tool markup that a model wrote as plain tags into fenced code blocks. Tags inside a fence stay. */
export function sanitizePseudoTags(text: string): string {
  const fences = findFenceRanges(text);
  let sanitized = '';
  let cursor = 0;
  for (const tag of findPseudoTagMatches(text)) {
    if (tag.start < cursor || fences.some(({ start, end }) => start <= tag.start && tag.start < end)) continue;
    sanitized += text.slice(cursor, tag.start) + renderFence(tag);
    cursor = tag.end;
  }
  return sanitized + text.slice(cursor);
}

function findFenceRanges(text: string): Range[] {
  return [...text.matchAll(/```.*?```/gs)].map(rangeOf);
}

/** Each opening tag with the next closing tag of its name. One pass: a model that is stuck may repeat a tag for ever. */
function findPseudoTagMatches(text: string): PseudoTagMatch[] {
  const found: PseudoTagMatch[] = [];
  const opened = new Map<string, Range>();
  for (const tag of text.matchAll(TAG)) {
    const [, slash, name = ''] = tag;
    const key = name.toLowerCase();
    const opening = opened.get(key);
    if (!slash) {
      if (!opening) opened.set(key, rangeOf(tag));
    } else if (opening) {
      const language = OUTPUT_TAGS.includes(key) ? 'text' : 'bash';
      found.push({ start: opening.start, end: rangeOf(tag).end, language, body: text.slice(opening.end, tag.index) });
      opened.delete(key);
    }
  }
  return found.sort((a, b) => a.start - b.start);
}

function rangeOf(match: RegExpExecArray): Range {
  return { start: match.index, end: match.index + match[0].length };
}

/** The fence is longer than any run of backticks in the body, which would otherwise end it. */
function renderFence({ language, body }: PseudoTagMatch): string {
  let fence = '```';
  while (body.includes(fence)) fence += '`';
  return `${fence}${language}\n${body.replace(/^\n|\n$/g, '')}\n${fence}`;
}
