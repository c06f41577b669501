// Runs the code that server.mjs sends. V8's inspector evaluates it as a browser's console would, which is what
// allows `await` at the top level and a second `const` of the same name.

import { Session } from 'node:inspector/promises';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { inspect } from 'node:util';
import { constants, runInThisContext } from 'node:vm';

const MAX_OUTPUT_CHARS = Number(process.argv[2]);
const inspector = new Session();
const send = process.send.bind(process);
let printedChars = 0;

/** Printed text takes the way of the result, so that it arrives before it. */
function print(chunk, ...rest) {
  const printed = typeof chunk === 'string' ? chunk : Buffer.from(chunk).toString();
  if (printedChars <= MAX_OUTPUT_CHARS) send({ printed });
  printedChars += printed.length;
  if (typeof rest.at(-1) === 'function') queueMicrotask(rest.at(-1));
  return true;
}

/** An error without the stack frames of this file and of Node. */
function show(value) {
  const text = inspect(value, { depth: 4, maxArrayLength: 200, maxStringLength: MAX_OUTPUT_CHARS, breakLength: 120 });
  return value instanceof Error ? text.replace(/\n +at .*(node:|session\.mjs)[^{\n]*/g, '') : text;
}

/** Turns the inspector's handle of a value into the value. */
async function valueOf({ objectId, value, unserializableValue }) {
  const key = 'node-repl value';
  const { result: global } = await inspector.post('Runtime.evaluate', { expression: 'this', objectGroup: 'call' });
  await inspector.post('Runtime.callFunctionOn', {
    objectId: global.objectId,
    functionDeclaration: `function (value) { this[Symbol.for('${key}')] = value; }`,
    arguments: [{ objectId, value, unserializableValue }],
  });
  const found = globalThis[Symbol.for(key)];
  delete globalThis[Symbol.for(key)];
  return found;
}

function loadModulesFromHere() {
  const filename = join(process.cwd(), 'repl.js');
  const importModuleDynamically = constants.USE_MAIN_CONTEXT_DEFAULT_LOADER;
  globalThis.require = createRequire(filename);
  globalThis.importModule = runInThisContext('(name) => import(name)', { filename, importModuleDynamically });
}

async function evaluate({ code, cwd }) {
  try {
    if (cwd) process.chdir(cwd);
    loadModulesFromHere();
    const { result, exceptionDetails } = await inspector.post('Runtime.evaluate', {
      expression: code,
      replMode: true,
      awaitPromise: true,
      objectGroup: 'call',
    });
    // A promise that the code ends with is awaited here.
    const value = await valueOf(exceptionDetails?.exception ?? result);
    if (exceptionDetails) throw value;
    return { text: value === undefined ? '' : show(value), isError: false };
  } catch (error) {
    const usedImport = error?.code === 'ERR_VM_DYNAMIC_IMPORT_CALLBACK_MISSING';
    return {
      text: usedImport ? 'Use `await importModule(name)` in place of `import(name)`.' : show(error),
      isError: true,
    };
  } finally {
    await inspector.post('Runtime.releaseObjectGroup', { objectGroup: 'call' });
  }
}

inspector.connect();
process.stdout.write = process.stderr.write = print;
process.on('uncaughtException', (error) => print(`Uncaught ${show(error)}\n`));
process.on('disconnect', () => process.exit());
process.on('message', async (call) => {
  send({ result: await evaluate(call) });
  printedChars = 0;
});
