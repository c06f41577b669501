// Runs one script at a time in QuickJS, an interpreter compiled to WebAssembly that knows nothing of Node. A script
// reaches the outside through one function, which takes texts and answers a text. Time is the back end's business:
// it terminates the thread. services/tools/scripts/run-script.ts is the other side.

import { type MessagePort, parentPort, receiveMessageOnPort, workerData } from 'node:worker_threads';
import { newQuickJSWASMModule, newVariant, type QuickJSHandle, RELEASE_SYNC } from 'quickjs-emscripten';
import type { ScriptOrder, ScriptReport } from '#bridge';

/** In pages of 64 KiB: the 16 MiB that the interpreter starts with, and 256 MiB at the most. */
const MEMORY = { initial: 256, maximum: 4096 };
/** The memory grows in steps, so the last of them may end short of the maximum. */
const FULL_BYTES = 0.9 * MEMORY.maximum * 64 * 1024;
/** Small enough that a runaway recursion is an error of the script before the thread's own stack runs out. */
const STACK_BYTES = 512 * 1024;

/** Runs in the interpreter, and turns values into JSON text and back. */
const BRIDGE = `(callHost, end) => {
  const { parse, stringify } = JSON;
  const waiting = new Map();

  function unwrap({ value, error }) {
    if (error) throw Object.assign(new Error(error.message), { name: error.name });
    return value;
  }

  function host(name, ...args) {
    const reply = parse(callHost(name, stringify(args)));
    return reply.later ? new Promise((resolve) => waiting.set(reply.later, resolve)).then(unwrap) : unwrap(reply);
  }

  function fail(error) {
    try {
      end(stringify({ error: { name: error?.name, message: String(error?.message || error) } }));
    } catch {
      end('');
    }
  }

  return {
    fail,
    prepare: (setup, input) => setup(host, parse(input).value),
    async finish(result) {
      try {
        end(stringify({ value: await result }));
      } catch (error) {
        fail(error);
      }
    },
    settle(text) {
      const answer = parse(text);
      waiting.get(answer.later)?.(answer);
      waiting.delete(answer.later);
    },
  };
}`;

const { replies, replied } = workerData as { replies: MessagePort; replied: Int32Array };
const report = (message: ScriptReport) => parentPort?.postMessage(message);

/** Hands an awaited answer to the script that is running, if one is. */
let settle: ((answer: string) => void) | undefined;

parentPort?.on('message', (order: ScriptOrder) => (order.kind === 'run' ? run(order) : settle?.(order.answer)));

/** Every script gets an interpreter and a memory of its own. Both are dropped whole, so handles need no disposing. */
async function run({ name, setup, input, source }: Extract<ScriptOrder, { kind: 'run' }>): Promise<void> {
  const wasmMemory = new WebAssembly.Memory(MEMORY);
  const quickJs = await newQuickJSWASMModule(newVariant(RELEASE_SYNC, { wasmMemory }));
  const runtime = quickJs.newRuntime({ maxStackSizeBytes: STACK_BYTES });
  const vm = runtime.newContext();
  let ending: string | undefined;

  const call = vm.newFunction('callHost', (name, args) =>
    vm.newString(callHost(vm.getString(name), vm.getString(args))),
  );
  const end = vm.newFunction('end', (text) => {
    ending ??= vm.getString(text);
  });
  const bridge = vm.callFunction(vm.evalCode(BRIDGE).unwrap(), vm.undefined, call, end).unwrap();

  /** Lets the script run until it can only wait. Callbacks that are due run even when the result is known. */
  function advance(step: 'finish' | 'fail' | 'settle', value: QuickJSHandle): void {
    vm.callMethod(bridge, step, [value]).dispose();
    value.dispose();
    runtime.executePendingJobs().unwrap();
    if (ending === undefined) return;
    settle = undefined;
    report({ kind: 'ended', ending: ranOutOfMemory(ending, wasmMemory) ? failure('out of memory') : ending });
  }

  vm.callMethod(bridge, 'prepare', [vm.evalCode(setup).unwrap(), vm.newString(input)]);
  settle = (answer) => advance('settle', vm.newString(answer));
  report({ kind: 'started' });
  const result = vm.evalCode(source, name, { type: 'global' });
  if (result.error) advance('fail', result.error);
  else advance('finish', result.value);
}

/** With no room left for an error object the interpreter throws null, and the bridge may be unable to say even that. */
function ranOutOfMemory(ending: string, { buffer }: WebAssembly.Memory): boolean {
  return (ending === '' || ending === failure('null')) && buffer.byteLength > FULL_BYTES;
}

function failure(message: string): string {
  return JSON.stringify({ error: { message } });
}

/** Waiting for the reply keeps the calls in order, and a script cannot flood the back end with them. */
function callHost(name: string, args: string): string {
  Atomics.store(replied, 0, 0);
  report({ kind: 'call', name, args });
  while (Atomics.load(replied, 0) === 0) Atomics.wait(replied, 0, 0);
  return receiveMessageOnPort(replies)?.message;
}
