import { errorMessage, type IpcResult } from '#bridge';
import { toast } from './toasts';

/**
 * The answer of a request, as in `await request(window.api.conversation.get(id))`. It never rejects: a request
 * that is lost with the connection becomes a failed answer, so a store has one kind of failure to handle.
 */
export function request<Data>(sent: Promise<IpcResult<Data>>): Promise<IpcResult<Data>> {
  return sent.catch((error: unknown) => ({ success: false, error: errorMessage(error) }));
}

/** The same, and a failure shows as the error toast "<prefix>: <error>". */
export async function requestOrToast<Data>(sent: Promise<IpcResult<Data>>, prefix: string): Promise<IpcResult<Data>> {
  const answer = await request(sent);
  if (!answer.success) toast.error(`${prefix}: ${answer.error}`);
  return answer;
}

/** The same for a list that is loaded again and again: a domain that is not built yet has nothing, and has not failed. */
export async function requestOrEmpty<Data>(sent: Promise<IpcResult<Data>>, empty: Data): Promise<IpcResult<Data>> {
  const answer = await request(sent);
  return !answer.success && /^\S+ is not built yet$/.test(answer.error) ? { success: true, data: empty } : answer;
}
