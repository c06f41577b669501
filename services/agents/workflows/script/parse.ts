// A workflow script declares `export const meta = { ... }`. All the rest is the body of one asynchronous function.

import type { WorkflowMeta } from '#bridge';
import { errorMessage, isRecord, trimmedText } from '#services/base';
import { runScript } from '#services/tools';

/**
 * Matches at the start of any line, after blanks or tabs. The lookahead leaves the brace out of
 * the match, so the match ends exactly where the literal opens.
 */
const DECLARATION = /^[ \t]*export\s+const\s+meta\s*=\s*(?=\{)/m;
/** A brace, or a string or comment in which braces do not count. What is never closed runs to the end. */
const BRACE_OR_SKIPPED = /[{}]|(["'`])(?:\\.|(?!\1)[^\\])*\1?|\/\/[^\n]*|\/\*.*?(?:\*\/|$)/gs;
/**
 * Needed because the block is run as code, and a getter in it may loop for ever.
 */
const META_TIME_LIMIT_MS = 1000;

class WorkflowMetaError extends Error {
  override name = 'WorkflowMetaError';
}

export interface ParsedWorkflowScript {
  meta: WorkflowMeta;
  body: string;
}

/**
 * Rejects with a WorkflowMetaError when the script is refused. The body is returned as text and is
 * not checked.
 */
export async function parseWorkflowScript(source: string): Promise<ParsedWorkflowScript> {
  if (typeof source !== 'string') refuse('workflow script must be a string');
  const range = findMetaRange(source);
  if (!range) refuse('workflow script must declare `export const meta = { ... }` as a literal at the top');
  const meta = await evaluateMetaLiteral(source.slice(range.open, range.end));
  // Whatever stood before the declaration stays in the body, so "f()", a line break and the
  // declaration become "f()", a line break and the marker.
  return { meta, body: `${source.slice(0, range.start)}/* meta-stripped */\n${source.slice(range.end)}` };
}

/**
 * Undefined means that there is no declaration; one whose braces never close throws instead. Only
 * the first declaration counts.
 */
function findMetaRange(source: string): { start: number; open: number; end: number } | undefined {
  const declaration = DECLARATION.exec(source);
  if (!declaration) return undefined;
  const open = declaration.index + declaration[0].length;
  let depth = 0;
  // A string or comment arrives as one token that equals neither brace. In "{ a: { b: '}' } }" the
  // depth goes 1, 2, 1, 0 and the quoted brace is passed over. The index counts from the opening
  // brace, so open is added to get back to the source.
  for (const { 0: token, index } of source.slice(open).matchAll(BRACE_OR_SKIPPED)) {
    if (token === '{') depth++;
    if (token === '}' && --depth === 0) return { start: declaration.index, open, end: open + index + 1 };
  }
  refuse('export const meta = { ... } : unbalanced braces');
}

/** The interpreter also turns the value into JSON, so a getter that never returns meets the time limit too. */
async function evaluateMetaLiteral(metaSource: string): Promise<WorkflowMeta> {
  // Looks at the bare text before anything is run, so a backtick or three dots inside a quoted
  // string or a comment is refused too.
  if (metaSource.includes('`')) refuse('meta must be a pure literal — backticks (template strings) are not allowed');
  if (metaSource.includes('...')) refuse('meta must be a pure literal — spread (...) is not allowed');
  // An Error thrown in the block keeps its message for the refusal. Any other thrown value ends as
  // null, which the check after the call refuses without detail.
  const evaluated = await runScript({
    name: 'workflow-meta',
    setup: '() => {}',
    source: `try { ({ meta: (${metaSource}) }) } catch (thrown) { if (thrown instanceof Error) throw thrown; null }`,
    functions: {},
    timeoutMs: META_TIME_LIMIT_MS,
  }).catch((error) => refuse(`meta is not a pure literal: ${errorMessage(error)}`));
  if (!isRecord(evaluated)) refuse('meta is not a pure literal');
  assertMeta(evaluated.meta);
  return evaluated.meta;
}

/**
 * The defaults stand in for undefined only, so an explicit null for whenToUse or phases is
 * refused.
 */
function assertMeta(meta: unknown): asserts meta is WorkflowMeta {
  if (!isRecord(meta)) refuse('meta must be an object literal');
  const { name, description, whenToUse = '', phases = [] } = meta;
  if (!trimmedText(name)) refuse('meta.name must be a non-empty string');
  if (!trimmedText(description)) refuse('meta.description must be a non-empty string');
  if (typeof whenToUse !== 'string') refuse('meta.whenToUse must be a string when present');
  if (!Array.isArray(phases)) refuse('meta.phases must be an array when present');
  // Items can be null, hence the optional access. The first one without a title is named by its
  // index from zero: in [{ title: 't' }, null] that is phases[1].
  const untitled = phases.findIndex((phase) => !trimmedText(phase?.title));
  if (untitled >= 0) refuse(`meta.phases[${untitled}].title must be a non-empty string`);
}

/**
 * Declared as never, so TypeScript narrows the types after each check that calls it.
 */
function refuse(message: string): never {
  throw new WorkflowMetaError(message);
}
