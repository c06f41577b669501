import { type IpcResult, type Request, terminal } from '#bridge';
import { desktop, getMainWindow } from '#platform';
import { asString, errorMessage, handle, slot } from '#services/base';
import { getActiveWorkspace } from '#services/db';
import { ptyKill, ptyResize, ptySnapshot, ptySpawn, ptyWrite } from './sessions';

/** The folder a task works in. It may throw, as for a task that no longer exists. */
export const taskWorkspace = slot<(conversationId: string) => string>('taskWorkspace', getActiveWorkspace);

export function registerTerminalHandlers(): void {
  handle(terminal.snapshot, (args) => {
    if (typeof args?.id !== 'string') throw new Error('id required');
    return ptySnapshot(args.id);
  });
  handle(terminal.spawn, (args) => {
    if (!asString(args?.id)) throw new Error('id required');
    if (!getMainWindow()) throw new Error('no window');
    const { id, conversationId = null, shellKind } = args;
    const cwd =
      conversationId === null ? (asString(args.cwd) ?? getActiveWorkspace()) : taskWorkspace.get()(conversationId);
    return ptySpawn(id, { cwd, shellKind, conversationId });
  });
  handleAttempt(terminal.write, (args) => {
    if (!args?.id || typeof args.data !== 'string') throw new Error('id and data required');
    return ptyWrite(args.id, args.data);
  });
  handle(terminal.resize, (args) => ptyResize(args?.id, args?.cols, args?.rows));
  handleAttempt(terminal.kill, (args) => ptyKill(args?.id));
}

/** Like `handle`, but the outcome is both the answer's success and its data: false is a failure without a text. */
function handleAttempt<Args>({ channel }: Request<never, boolean, [Args]>, attempt: (args: Args) => boolean): void {
  desktop().requests.handle(channel, async (args) => {
    try {
      const done = attempt(args as Args);
      return { success: done, data: done } as IpcResult;
    } catch (error) {
      return { success: false, error: errorMessage(error) };
    }
  });
}
