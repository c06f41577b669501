// A script of JSX artifacts, not of the interface: it compiles and runs the page's scripts of type "text/babel".

import { transform } from 'sucrase';

const MODULE_GLOBALS = new Map([
  ['react', 'React'],
  ['react-dom', 'ReactDOM'],
  ['react-dom/client', 'ReactDOM'],
]);

function importModule(name: string): unknown {
  const global = MODULE_GLOBALS.get(name);
  if (!global) throw new Error(`Cannot import "${name}": an artifact can use React alone.`);
  return Reflect.get(window, global);
}

function run(source: string): void {
  // Code blocks in TSX arrive as JSX too.
  const { code } = transform(source, { transforms: ['jsx', 'typescript', 'imports'], production: true });
  const exports: { default?: unknown } = {};
  Object.defineProperty(window, 'default_1', { get: () => exports.default, configurable: true });
  new Function('exports', 'require', code)(exports, importModule);
}

addEventListener('DOMContentLoaded', () => {
  try {
    for (const script of document.querySelectorAll('script[type="text/babel"]')) run(script.textContent);
  } catch (error) {
    (document.getElementById('root') ?? document.body).textContent = String(error);
  }
});
