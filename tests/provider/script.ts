// What a script may say. Apart from functions and promises it is plain JSON, so that a file can hold one.
//
//   provider.script(
//     'Hello.',                                               // the reply to the first request
//     [{ reasoning: 'hm' }, 'One ', 'chunk ', 'each.'],       // a reply in steps
//     { call: 'read_file', args: { path: 'a.txt' } },         // several in one list are parallel calls
//     { status: 429 },
//     ['Hel', { drop: true }],
//     (chat) => `You sent ${chat.messages.length} messages.`,
//   );

import type { Fields } from '#bridge';
import type { ApiMessage, ApiTool } from '#services/providers';

/** The body of a chat request. */
export interface Chat extends Fields {
  model: string;
  messages: ApiMessage[];
  tools?: ApiTool[];
  stream?: boolean;
}

export interface CallStep {
  call: string;
  /** A text is sent as it stands, anything else as JSON. Default `{}`. */
  args?: unknown;
  /** Default "call_1", "call_2", … over the life of the provider. */
  id?: string;
  /** How many chunks the arguments are spread over. Default 1. */
  fragments?: number;
}

export type Step =
  | string
  | { reasoning: string }
  | CallStep
  /** One chunk with exactly this delta; without streaming, members of the message. */
  | { delta: Fields }
  /** Text for the wire as it stands. A reply that ends with it gets no closing chunks. */
  | { raw: string }
  /** Milliseconds, or until the promise is fulfilled (see `hold`). */
  | { wait: number | Promise<unknown> }
  /** Ends the reply with an error object, under status 200. */
  | { error: string }
  /** Falls silent for good. As the first step it withholds even the headers. */
  | { stall: true }
  /** Cuts the connection. */
  | { drop: true };

/** A plain HTTP answer: `body` as JSON, else an error object with `message`. */
export interface HttpAnswer {
  status: number;
  message?: string;
  body?: unknown;
}

export interface Delivery {
  steps: Step[];
  /** Splits what goes on the wire, also inside characters. */
  bytesPerWrite?: number;
  /** Time from one step to the next. */
  paceMs?: number;
}

export type FixedReply = Step | Step[] | Delivery | HttpAnswer;
export type Reply = FixedReply | ((chat: Chat) => FixedReply | Promise<FixedReply>);

/** A step at which the reply waits for the test: `['Hel', pause, 'lo']`, and later `pause.release()`. */
export function hold(): { wait: Promise<void>; release(): void } {
  let release = () => {};
  const wait = new Promise<void>((resolve) => {
    release = resolve;
  });
  return { wait, release };
}
