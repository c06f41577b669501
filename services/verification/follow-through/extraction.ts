// Turns a request for a change into subtasks whose success a machine can check.

import { cutText, isRecord, listOf, parseJson, trimmedText } from '#services/base';
import type { ApiMessage } from '#services/providers';
import type { GoalPredicate } from './predicates';

/**
 * Entries past this limit are cut before parsing, so a faulty one there cannot void the reply.
 */
const MAX_SUBTASKS = 6;
const MAX_PREDICATES_PER_SUBTASK = 8;
const MAX_PROMPT_CHARS = 8000;
const MIN_PROMPT_CHARS = 12;
/**
 * The first call and one correction.
 */
const MAX_ATTEMPTS = 2;

/**
 * Matches whole words in either case, so "fixed" does not count, but the noun in "Why does the
 * build fail?" does.
 */
const MUTATING_VERBS =
  /\b(fix|add|create|implement|refactor|update|write|remove|delete|rename|build|make|change|edit|patch|convert|migrate|replace|extract|move|split|merge|install|set up|setup|wire|hook up|clean up|correct|apply)\b/i;
/**
 * The greedy start runs to the last known extension: "x.tsx.bak" gives "x.tsx". The closing word
 * boundary keeps "a.tsv" from passing as "a.ts". Capital extensions do not match.
 */
const FILE_TOKEN = /^.+\.(tsx?|jsx?|mjs|cjs|json|md|txt|css|html|py|rs|go|java|yml|yaml|toml|sh|ps1|sql|csv)\b/;

/**
 * The kinds listed here must agree with parsePredicate, which drops a kind it does not know, and
 * the maximum with MAX_SUBTASKS.
 */
const EXTRACTION_SYSTEM = `You extract verifiable goals from a coding instruction. Reply with ONE JSON object, nothing else:
{"subtasks":[{"title":"...","targets":["path/like/this.ts"],"predicates":[
  {"kind":"file-exists","path":"..."} |
  {"kind":"file-absent","path":"..."} |
  {"kind":"file-contains","path":"...","needle":"exact text"} |
  {"kind":"file-not-contains","path":"...","needle":"exact text"} |
  {"kind":"command-succeeds","command":"npm test"}
]}]}
Rules: split independent asks into separate subtasks (max 6). Only include a
predicate when the instruction makes it CERTAIN — an uncertain goal gets no
predicate. targets list the files the subtask is about when named or clearly
implied; empty otherwise. Never invent paths.`;

export interface ExtractedSubtask {
  title: string;
  /** The files that it is about. */
  targets: string[];
  predicates: GoalPredicate[];
}

interface GoalExtraction {
  subtasks: ExtractedSubtask[];
  /**
   * Degraded subtasks carry no predicates, so the ledger makes no goals of them.
   */
  source: 'model' | 'degraded';
}

type Complete = (messages: ApiMessage[], modelId: string, signal: AbortSignal) => Promise<{ content: string }>;

export function looksMutatingIntent(prompt: string): boolean {
  const text = prompt.trim();
  if (text.length < MIN_PROMPT_CHARS) return false;
  // A verb is enough even in a question, as in "Can you fix foo.ts?". Without one, the text must
  // name a file and not end in a question mark.
  return MUTATING_VERBS.test(text) || (!text.endsWith('?') && fileTokensOf(text).length > 0);
}

/** Never rejects. An invalid reply gets one correction; a call that fails gets none. */
export async function extractGoals(
  prompt: string,
  modelId: string,
  complete: Complete,
  signal: AbortSignal,
): Promise<GoalExtraction> {
  let messages: ApiMessage[] = [
    { role: 'system', content: EXTRACTION_SYSTEM },
    { role: 'user', content: cutText(prompt, MAX_PROMPT_CHARS) },
  ];
  for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt++) {
    const reply = await complete(messages, modelId, signal).catch(() => undefined);
    if (!reply) break;
    const subtasks = parseExtractionReply(reply.content);
    // An empty list is truthy and so a valid answer, meaning that there is nothing to extract.
    // Undefined alone leads to a correction.
    if (subtasks) return { subtasks, source: 'model' };
    // Builds a new array, so the one handed to the earlier call stays unchanged. The model sees
    // its own faulty reply before the correction.
    messages = [
      ...messages,
      { role: 'assistant', content: reply.content },
      { role: 'user', content: 'That was not valid per the schema. Reply with ONLY the JSON object.' },
    ];
  }
  return { subtasks: extractDeterministic(prompt), source: 'degraded' };
}

function extractDeterministic(prompt: string): ExtractedSubtask[] {
  return [{ title: cutText(prompt.trim(), 120), targets: [...new Set(fileTokensOf(prompt))], predicates: [] }];
}

/** In two steps, since one expression for both would take quadratic time on a long pasted run of such characters. */
function fileTokensOf(text: string): string[] {
  // A run starts at a word character, so "./src/a.ts" gives "src/a.ts". A run without a known
  // extension becomes an empty list, which flatMap drops.
  return (text.match(/\w[\w./-]*/g) ?? []).flatMap((run) => FILE_TOKEN.exec(run)?.[0] ?? []);
}

/** All or nothing. Prose and fences around the object do no harm. */
function parseExtractionReply(reply: string): ExtractedSubtask[] | undefined {
  // Takes the text from the first opening brace to the last closing one. With neither, the bounds
  // are -1 and 0 and the slice is empty.
  const parsed = parseJson(reply.slice(reply.indexOf('{'), reply.lastIndexOf('}') + 1));
  if (!isRecord(parsed) || !Array.isArray(parsed.subtasks)) return undefined;
  const subtasks = parsed.subtasks.slice(0, MAX_SUBTASKS).map(parseSubtask);
  // One faulty subtask voids the reply, so that the model corrects it instead of a goal being lost
  // unnoticed.
  return subtasks.every((subtask) => subtask !== undefined) ? subtasks : undefined;
}

function parseSubtask(value: unknown): ExtractedSubtask | undefined {
  if (!isRecord(value)) return undefined;
  const title = cutText(trimmedText(value.title), 200);
  const outcomes = listOf(value.predicates).slice(0, MAX_PREDICATES_PER_SUBTASK).map(parsePredicate);
  // An ignored predicate does not count against the subtask, but an invalid one voids it and with
  // it the whole reply.
  if (!title || outcomes.includes('invalid')) return undefined;
  return {
    title,
    targets: listOf(value.targets).filter((target): target is string => trimmedText(target) !== ''),
    predicates: outcomes.filter((outcome) => typeof outcome === 'object'),
  };
}

/**
 * Tells apart a kind that is unknown, which is ignored, from a known kind with missing or empty
 * fields, which is invalid.
 */
function parsePredicate(value: unknown): GoalPredicate | 'ignored' | 'invalid' {
  if (!isRecord(value)) return 'invalid';
  const { kind, needle } = value;
  const path = trimmedText(value.path);
  const command = trimmedText(value.command);
  switch (kind) {
    case 'file-exists':
    case 'file-absent':
      return path ? { kind, path } : 'invalid';
    case 'file-contains':
    case 'file-not-contains':
      // The needle is not trimmed, since its spaces are part of the text to find: " x" stays " x".
      // An empty one is invalid because every text includes it.
      return path && typeof needle === 'string' && needle ? { kind, path, needle } : 'invalid';
    case 'command-succeeds':
      return command ? { kind, command } : 'invalid';
    default:
      return 'ignored';
  }
}
