import { randomUUID } from 'node:crypto';
import {
  type AskUserAnswer,
  type AskUserInput,
  type AskUserQuestion,
  askUser,
  type Off,
  type WaitingQuestion,
} from '#bridge';
import { onPageStarted, perRun } from '#platform';
import { clampInteger, push, trimmedText } from '#services/base';

export const ASK_USER_DEFAULT_TIMEOUT_MS = 30_000;
const ASK_USER_MIN_TIMEOUT_MS = 1000;
const ASK_USER_MAX_TIMEOUT_MS = 600_000;

/** Holds the questions that models, workflows and MCP servers put to the user, until each ends exactly once. */
class AskUserRuntime {
  readonly #waiting = new Map<string, { question: AskUserQuestion; end(answer: AskUserAnswer): void }>();

  /** When `signal` fires, the question ends as cancelled. */
  async ask(input: AskUserInput, signal?: AbortSignal): Promise<AskUserAnswer> {
    const question = toQuestion(input);
    if (signal?.aborted) return { kind: 'cancelled' };
    return new Promise((resolve) => {
      const end = (answer: AskUserAnswer) => {
        clearTimeout(timer);
        signal?.removeEventListener('abort', cancel);
        this.#waiting.delete(question.requestId);
        resolve(answer);
      };
      const cancel = () => end({ kind: 'cancelled' });
      const timer = setTimeout(() => end({ kind: 'timeout' }), question.timeoutMs);
      signal?.addEventListener('abort', cancel);
      this.#waiting.set(question.requestId, { question, end });
      push(askUser.onAwaiting, question);
    });
  }

  /** In the order of asking. */
  list(): WaitingQuestion[] {
    return [...this.#waiting.values()].map(({ question: { requestId, question, header, askedAt } }) => ({
      requestId,
      question,
      header,
      askedAt,
    }));
  }

  /** False when the question has ended already. */
  respond(requestId: string, answer: AskUserAnswer): boolean {
    const waiting = this.#waiting.get(requestId);
    waiting?.end(answer);
    return waiting !== undefined;
  }

  /** Answers how many questions were waiting. */
  cancelAll(): number {
    const waiting = [...this.#waiting.values()];
    for (const { end } of waiting) end({ kind: 'cancelled' });
    return waiting.length;
  }

  announceAgain(): void {
    for (const { question } of this.#waiting.values()) push(askUser.onAwaiting, question);
  }
}

export const getAskUserRuntime = perRun(() => new AskUserRuntime());

/** Tells every freshly loaded page of the questions that wait. Stopping cancels them. */
export function startQuestions(): Off {
  const off = onPageStarted(() => getAskUserRuntime().announceAgain());
  return () => {
    off();
    getAskUserRuntime().cancelAll();
  };
}

/** The input may come from a workflow script, so its types are checked too. */
function toQuestion({ question, header, options, multiSelect, timeoutMs }: AskUserInput): AskUserQuestion {
  if (!trimmedText(question)) throw new Error('askUser: question must be a non-empty string');
  if (!trimmedText(header)) throw new Error('askUser: header must be a non-empty string');
  if (!Array.isArray(options) || options.length < 2 || options.length > 4) {
    throw new Error('askUser: options must have between 2 and 4 entries');
  }
  if (options.some((option) => !trimmedText(option?.label))) {
    throw new Error('askUser: each option needs a non-empty label');
  }
  return {
    requestId: randomUUID(),
    question,
    header,
    options,
    multiSelect: Boolean(multiSelect),
    timeoutMs: clampInteger(timeoutMs, ASK_USER_DEFAULT_TIMEOUT_MS, ASK_USER_MIN_TIMEOUT_MS, ASK_USER_MAX_TIMEOUT_MS),
    askedAt: Date.now(),
  };
}
