import { capText } from '#services/base';
import { withPatternTimeLimit } from '../timed-pattern';
import type { SnipAction, SnipPattern } from './format';

/** Written by "aggregate" and read by "format_template". */
type Counters = Map<string, number>;

// biome-ignore lint/suspicious/noControlCharactersInRegex: a control sequence begins with ESC
const ANSI_SEQUENCE = /\u001b\[[\d;?]*[ -/]*[@-~]/g;
const PLACEHOLDER = /\{\{(?:\.(lines|count|bytes)|counter:([\w-]+))\}\}/g;

/** A step that fails, be it by a pattern that does not compile or one that runs too long, passes its input on. */
export function runPipeline(input: string, pipeline: SnipAction[]): string {
  const counters: Counters = new Map();
  return pipeline.reduce((text, step) => {
    try {
      // A cut, by length or by a pattern, may leave half of a surrogate pair.
      return withPatternTimeLimit(() => applyAction(text, step, counters)).toWellFormed();
    } catch (error) {
      console.error('[snip] pipeline action threw, passing through:', error);
      return text;
    }
  }, input);
}

function applyAction(text: string, step: SnipAction, counters: Counters): string {
  switch (step.action) {
    case 'strip_ansi':
      return text.replace(ANSI_SEQUENCE, '');
    case 'keep_lines':
      return joinLines(splitLines(text).filter(matcher(step)));
    case 'remove_lines': {
      const matches = matcherOrNone(step);
      return joinLines(splitLines(text).filter((line) => !matches(line)));
    }
    case 'truncate_lines':
      return step.max > 0 ? joinLines(splitLines(text).map((line) => capText(line, step.max))) : text;
    case 'head':
      return step.n > 0 ? joinLines(splitLines(text).slice(0, step.n)) : '';
    case 'tail':
      return step.n > 0 ? joinLines(splitLines(text).slice(-Math.ceil(step.n))) : '';
    case 'dedup':
      return joinLines([...new Set(splitLines(text))]);
    case 'replace':
      return text.replace(new RegExp(step.pattern, step.flags ?? 'g'), step.replacement);
    case 'aggregate': {
      const lines = splitLines(text);
      if (step.totalAs) counters.set(step.totalAs, lines.length);
      for (const counter of step.counters) counters.set(counter.name, lines.filter(matcherOrNone(counter)).length);
      return text;
    }
    case 'format_template':
      return formatTemplate(text, step.template, counters);
    case 'match_output':
      return matcher(step)(text) ? step.message : text;
    case 'on_empty':
      return text.trim() === '' ? step.message : text;
  }
}

function splitLines(text: string): string[] {
  return text === '' ? [] : text.split(/\r?\n/);
}

function joinLines(lines: string[]): string {
  return lines.join('\n');
}

/** Throws when the pattern does not compile. Unlike `test`, `search` carries no position over to the next line. */
function matcher({ pattern, flags }: SnipPattern): (text: string) => boolean {
  const expression = new RegExp(pattern, flags);
  return (text) => text.search(expression) >= 0;
}

/** For actions that lose nothing when their pattern matches nothing. */
function matcherOrNone(pattern: SnipPattern): (text: string) => boolean {
  try {
    return matcher(pattern);
  } catch {
    return () => false;
  }
}

function formatTemplate(text: string, template: string, counters: Counters): string {
  const lines = splitLines(text);
  const joined = joinLines(lines);
  const values = { lines: joined, count: lines.length, bytes: joined.length };
  return template.replace(PLACEHOLDER, (_, value: keyof typeof values | undefined, counter: string) =>
    String(value ? values[value] : (counters.get(counter) ?? 0)),
  );
}
