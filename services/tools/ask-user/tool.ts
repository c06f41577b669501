/*
 * Offers the model a tool that pauses its run until the user has answered. The handler cleans the
 * arguments, hands them to the runtime, which announces the question and waits, and then turns the
 * answer into one line of text. A time-out or a cancellation also comes back as a normal result,
 * while bad arguments and malformed answers throw.
 */
import type { AskUserAnswer, AskUserInput } from '#bridge';
import { nativeTool, trimmedText } from '#services/base';
import { objectSchema } from '../native/schema';
import { ASK_USER_DEFAULT_TIMEOUT_MS, getAskUserRuntime } from './runtime';

const OPTION = objectSchema(
  {
    label: { type: 'string', description: 'Display text (1-5 words).' },
    description: { type: 'string', description: 'Brief explanation of this choice.' },
    preview: { type: 'string', description: 'Optional markdown preview when focused.' },
  },
  ['label'],
);

const PROPERTIES = {
  question: {
    type: 'string',
    description: 'The complete question to ask. Clear, specific, ends with a question mark.',
  },
  header: {
    type: 'string',
    description: 'A short chip label of at most 12 characters, such as "Auth method", "Library" or "Approach".',
  },
  options: {
    type: 'array',
    minItems: 2,
    maxItems: 4,
    items: OPTION,
    description: '2-4 mutually-exclusive options for the user to pick from.',
  },
  multiSelect: { type: 'boolean', description: 'When true, the user can pick more than one option.' },
  timeoutMs: { type: 'number', description: `Timeout in milliseconds. Defaults to ${ASK_USER_DEFAULT_TIMEOUT_MS}.` },
};

export const askUserQuestionTool = nativeTool<AskUserInput>(
  {
    name: 'ask_user_question',
    title: 'Ask the user a question',
    description:
      'Pause the run to ask the user a structured question. Returns the label of the picked option, or a notice when the user does not answer in time. Use it only when you are blocked on a decision that is genuinely the user\'s and cannot be settled from the request, the code or sensible defaults. Give 2 to 4 mutually exclusive options; an "Other" choice is added automatically.',
    inputSchema: objectSchema(PROPERTIES, ['question', 'header', 'options']),
    risks: [],
    requiresApproval: false,
    transcriptHidden: true,
  },
  async (args, { signal }) => {
    const question = trimmedText(args.question);
    const header = trimmedText(args.header);
    // Blank labels are dropped before the count, so "A", "B" and " " pass as two options, while
    // "A" and " " are refused. The spread keeps each option's description and preview.
    const options = args.options
      .map((option) => ({ ...option, label: trimmedText(option.label) }))
      .filter(({ label }) => label);
    if (!question || !header || options.length < 2 || options.length > 4) {
      throw new Error('ask_user_question requires `question`, `header`, and 2-4 `options` with non-empty `label`s.');
    }
    // The cleaned fields come after the spread so that they replace the raw ones. `timeoutMs` goes
    // through as given, because the runtime clamps it.
    const answer = await getAskUserRuntime().ask({ ...args, question, header, options }, signal);
    // With its status, because the user's own words may begin with "Error:".
    return { result: describeAnswer(answer), status: 'done' };
  },
);

function describeAnswer(answer: AskUserAnswer): string {
  if (answer.kind === 'timeout') return '(timed out — user did not respond)';
  if (answer.kind === 'cancelled') return '(cancelled by user)';
  // The answer comes from the page and may lack the field that its kind promises, hence the
  // optional call. Labels A and B become "A, B".
  const picked = answer.kind === 'multi' ? answer.labels?.join(', ') : answer.label;
  if (typeof picked !== 'string') throw new Error('ask_user_question received a malformed answer.');
  // Empty notes add nothing, so the dash appears only when there is text to follow it.
  return answer.notes ? `${picked} — ${answer.notes}` : picked;
}
