import type { IpcResult, Request } from '#bridge';

type Ask = <Args extends unknown[], Data>(request: Request<Args, Data>, ...args: Args) => Promise<IpcResult<Data>>;

/** `ask` for a request that must succeed: answers its data, and throws a failure. */
export function callThrough(ask: Ask) {
  return async <Args extends unknown[], Data>(request: Request<Args, Data>, ...args: Args): Promise<Data> => {
    const answer = await ask(request, ...args);
    if (!answer.success) throw new Error(answer.error);
    return answer.data;
  };
}
