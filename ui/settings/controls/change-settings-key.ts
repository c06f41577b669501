import type { AppSettings } from '#bridge';
import { request, requestOrToast, toast } from '#ui/state';

let queue: Promise<unknown> = Promise.resolve();

/**
 * Changes a list or map that the settings store does not follow, and answers whether it was written. A write
 * replaces the value whole, so each change reads it anew and waits for those before it. `change` answers undefined to
 * leave the value alone. A refused write shows as "<failure>: <error>".
 */
export function changeSettingsKey(
  key: string,
  change: (stored: unknown, settings: AppSettings) => unknown,
  failure: string,
): Promise<boolean> {
  const written = queue.then(async () => {
    const read = await request(window.api.settings.get());
    if (!read.success) {
      toast.error('Could not read settings');
      return false;
    }
    const value = change(read.data[key], read.data);
    return value !== undefined && (await requestOrToast(window.api.settings.set({ [key]: value }), failure)).success;
  });
  queue = written.catch(() => {});
  return written;
}
