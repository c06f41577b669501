import { errorMessage } from '#bridge';
import { toast } from '../toasts';
import type { AppCommand } from './command';

const executing = new Set<string>();

/** Answers whether the command ran to its end. A failure becomes a toast, and no command runs twice at once. */
export async function executeCommand(command: AppCommand, source: 'menu' | 'shortcut' = 'menu'): Promise<boolean> {
  const reason = command.unavailable?.();
  if (reason) toast.error(reason);
  if (reason || executing.has(command.id)) return false;
  executing.add(command.id);
  try {
    await (source === 'shortcut' && command.onShortcut ? command.onShortcut() : command.run());
    return true;
  } catch (error) {
    toast.error(errorMessage(error));
    return false;
  } finally {
    executing.delete(command.id);
  }
}
