const SHELL_TAGS = ['bash', 'tool', 'run', 'shell', 'execute', 'command', 'terminal'];
const OUTPUT_TAGS = ['output', 'result', 'stdout', 'stderr'];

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

function findPseudoTagMatches(text: string): PseudoTagMatch[] {
  const find = (names: string[], language: PseudoTagMatch['language']) =>
    names
      .flatMap((name) => [...text.matchAll(new RegExp(`<${name}>(.*?)</${name}>`, 'gis'))])
      .map((match) => ({ ...rangeOf(match), language, body: match[1] ?? '' }));
  return [...find(SHELL_TAGS, 'bash'), ...find(OUTPUT_TAGS, 'text')].sort((a, b) => a.start - b.start);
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
