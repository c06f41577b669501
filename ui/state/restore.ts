import type { IpcResult, RestoreResult } from '#bridge';
import { request } from './request';

/** Long enough to read that the restore has worked. */
const RELOAD_DELAY_MS = 1500;

/** After a success the window is loaded anew, since every store still holds records of the replaced database. */
export async function restoreBackup(path: string): Promise<IpcResult<RestoreResult>> {
  const answer = await request(window.api.persistence.restoreFromBackup(path));
  if (answer.success) setTimeout(() => request(window.api.window.reload()), RELOAD_DELAY_MS);
  return answer;
}
