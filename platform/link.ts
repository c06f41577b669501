// How the back end and the bridge script call each other over their one WebSocket. A call is declared once, in
// a file that both sides import; one side answers it and the other calls it. The interface's requests and events
// are two such calls (see calls.ts), and `api` reaches no other.

export interface Call<Args extends unknown[], Result> {
  name: string;
  /** Never set; it only carries the types. */
  signature?: (...args: Args) => Result;
}

export function linkCall<Args extends unknown[], Result = void>(name: string): Call<Args, Result> {
  return { name };
}

/** Arguments and results are JSON data, and an argument may also be bytes. Calls arrive in the order in which they were made. */
export interface Link {
  /** Rejects when the other side's handler throws, and when that side is absent or goes away. */
  call<Args extends unknown[], Result>(call: Call<Args, Result>, ...args: NoInfer<Args>): Promise<Result>;
  /** A call without an answer, dropped when the other side is absent. */
  tell<Args extends unknown[]>(call: Call<Args, void>, ...args: NoInfer<Args>): void;
  answer<Args extends unknown[], Result>(
    call: Call<Args, Result>,
    handler: NoInfer<(...args: Args) => Result | Promise<Result>>,
  ): void;
}

type Transmit = (message: string | Uint8Array<ArrayBuffer>) => void;
type Handler = (...args: unknown[]) => unknown;
/**
 * JSON would turn an absent list item into null, so each argument travels in a list of none or one.
 * Bytes travel as a binary message, just ahead of their call.
 */
type Boxed = [unknown?] | 'bytes';
type Question = { id?: number; name: string; args: Boxed[] };
type Reply = { id: number; result?: unknown; error?: string };

export function createLink() {
  const handlers = new Map<string, Handler>();
  const waiting = new Map<number, { resolve(result: never): void; reject(error: Error): void }>();
  const receivedBytes: Uint8Array[] = [];
  let transmit: Transmit | undefined;
  let lastId = 0;

  function ask(name: string, args: unknown[], id?: number): void {
    transmit?.(JSON.stringify({ id, name, args: args.map(box) } satisfies Question));
  }

  function box(value: unknown): Boxed {
    if (!(value instanceof Uint8Array)) return value === undefined ? [] : [value];
    transmit?.(value as Uint8Array<ArrayBuffer>);
    return 'bytes';
  }

  async function respond({ id, name, args }: Question, reply: Transmit | undefined): Promise<void> {
    const values = args.map((boxed) => (boxed === 'bytes' ? receivedBytes.shift() : boxed[0]));
    try {
      const handler = handlers.get(name);
      if (!handler) throw new Error(`Nothing answers ${name}`);
      const result = await handler(...values);
      if (id) reply?.(JSON.stringify({ id, result } satisfies Reply));
    } catch (error) {
      if (!id) throw error;
      reply?.(JSON.stringify({ id, error: error instanceof Error ? error.message : String(error) } satisfies Reply));
    }
  }

  function settle({ id, result, error }: Reply): void {
    if (error === undefined) waiting.get(id)?.resolve(result as never);
    else waiting.get(id)?.reject(new Error(error));
    waiting.delete(id);
  }

  const link: Link = {
    call: ({ name }, ...args) =>
      new Promise((resolve, reject) => {
        if (!transmit) throw disconnected();
        ask(name, args, ++lastId);
        waiting.set(lastId, { resolve, reject });
      }),
    tell: ({ name }, ...args) => ask(name, args),
    answer: ({ name }, handler) => void handlers.set(name, handler as Handler),
  };

  return {
    link,
    connect(next: Transmit): void {
      transmit = next;
    },
    receive(data: string | Uint8Array): void {
      if (typeof data !== 'string') return void receivedBytes.push(data);
      const message: Question | Reply = JSON.parse(data);
      // A late answer goes to the page that asked, never to its successor, which counts its calls from 1 again.
      if ('name' in message) void respond(message, transmit);
      else settle(message);
    },
    disconnect(): void {
      transmit = undefined;
      receivedBytes.length = 0;
      for (const { reject } of waiting.values()) reject(disconnected());
      waiting.clear();
    },
  };
}

function disconnected(): Error {
  return new Error('The interface and the back end are not connected');
}
