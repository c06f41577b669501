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

/** The data of an answer. A failure is thrown, and so ends the action that it is a step of. */
export async function dataOf<Data>(sent: Promise<IpcResult<Data>>, fallback?: string): Promise<Data> {
  const answer = await request(sent);
  if (!answer.success) throw new Error(answer.error || fallback);
  return answer.data;
}
