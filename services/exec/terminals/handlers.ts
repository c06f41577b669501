/*
 * Connects the terminal requests of the bridge to the shell sessions. Each handler checks its
 * arguments as far as it needs and passes them on; write and kill turn the answer "not running"
 * into a failed request.
 */
import { terminal } from '#bridge';
import { getMainWindow } from '#platform';
import { asString, handle, RequestFailure } from '#services/base';
import { getTaskWorkspace } from '#services/conversations';
import { ptyKill, ptyResize, ptySnapshot, ptySpawn, ptyWrite } from './sessions';

export function registerTerminalHandlers(): void {
  handle(terminal.snapshot, (args) => {
    if (typeof args?.id !== 'string') throw new Error('id required');
    return ptySnapshot(args.id);
  });
  handle(terminal.spawn, (args) => {
    if (!asString(args?.id)) throw new Error('id required');
    if (!getMainWindow()) throw new Error('no window');
    const { id, conversationId = null, shellKind } = args;
    // A given folder counts only without a conversation; otherwise, or if it is empty, the task
    // workspace decides.
    const cwd = (conversationId === null && asString(args.cwd)) || getTaskWorkspace(conversationId);
    return ptySpawn(id, { cwd, shellKind, conversationId });
  });
  handle(terminal.write, (args) => {
    // Empty data is allowed, an empty id is not.
    if (!args?.id || typeof args.data !== 'string') throw new Error('id and data required');
    return reached(ptyWrite(args.id, args.data));
  });
  handle(terminal.resize, (args) => ptyResize(args?.id, args?.cols, args?.rows));
  handle(terminal.kill, (args) => reached(ptyKill(args?.id)));
}

/** An id without a running shell is a failure that has no text. */
function reached(wasRunning: boolean): true {
  // The caller gets a failure with `data: false`, so it can tell a missing shell from an error
  // with a message.
  if (!wasRunning) throw new RequestFailure('', { data: false });
  return true;
}
