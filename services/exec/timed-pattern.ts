// Patterns come from models and from filter files, and they run on the back end's only thread. One as plain as
// `.*ready.*` needs many seconds for a long line. Only the time limit of `node:vm` can interrupt a running match.

import { createContext, Script } from 'node:vm';
import { errorCode } from '#services/base';

const PATTERN_TIME_LIMIT_MS = 250;

export class PatternTimeoutError extends Error {
  override name = 'PatternTimeoutError';
  constructor() {
    super(`pattern ran longer than ${PATTERN_TIME_LIMIT_MS} ms`);
  }
}

const callWork = new Script('work()');
const context = createContext({ work: undefined });

/**
 * Gives what `work` returns, or throws `PatternTimeoutError`. A call costs about 0.1 ms, so match many lines in one.
 * `work` is cut off wherever it stands, without its `catch` or `finally`: let it compute, and change nothing.
 */
export function withPatternTimeLimit<Result>(work: () => Result): Result {
  context.work = work;
  try {
    return callWork.runInContext(context, { timeout: PATTERN_TIME_LIMIT_MS });
  } catch (error) {
    throw errorCode(error) === 'ERR_SCRIPT_EXECUTION_TIMEOUT' ? new PatternTimeoutError() : error;
  } finally {
    context.work = undefined;
  }
}
