import { DesktopNotReadyError } from '#platform';
import { errorCode, errorMessage } from '#services/base';

export const IN_USE_ELSEWHERE = 'database is in use by another process; try again when that has ended';

const UNAVAILABLE_CODE = /^(SQLITE_(CANTOPEN|CORRUPT|NOTADB)$|SQLITE_IOERR|ERR_DLOPEN_FAILED$)/;

const UNAVAILABLE_MESSAGES = [
  'database is closed',
  'database connection is not open',
  'not a database',
  'database disk image is malformed',
  'database not initialized',
  'no such table',
  // The user-data folder is gone.
  'cannot open database because the directory does not exist',
  // The SQLite library is not installed, or was built for another Node.js.
  'could not locate the bindings file',
  'node_module_version',
];

/** The database cannot be used at all: the only reason for a store to fall back to memory. Busy and read-only are not. */
export function isDbUnavailableError(error: unknown): boolean {
  return (
    error instanceof DesktopNotReadyError ||
    UNAVAILABLE_CODE.test(errorCode(error) ?? '') ||
    mentionsAny(error, UNAVAILABLE_MESSAGES)
  );
}

export function isBusyError(error: unknown): boolean {
  return errorCode(error) === 'SQLITE_BUSY' || mentionsAny(error, ['sqlite_busy']);
}

function mentionsAny(error: unknown, phrases: string[]): boolean {
  const message = errorMessage(error).toLowerCase();
  return phrases.some((phrase) => message.includes(phrase));
}
