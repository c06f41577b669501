// What the back end and a script thread tell each other. Every value of a script is inside a JSON text, as
// `{ value }` or `{ error: { name, message } }`; `later` in it names a promise of the back end.

export type ScriptOrder =
  { kind: 'run'; name: string; setup: string; input: string; source: string } | { kind: 'settle'; answer: string };

/** The thread stands still until it has the reply. */
export interface HostCall {
  kind: 'call';
  name: string;
  args: string;
}

export type ScriptReport = { kind: 'started' } | HostCall | { kind: 'ended'; ending: string };
