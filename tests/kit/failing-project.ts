// A small project whose test fails, and what a model needs to mend it.

export const PROJECT = {
  'package.json': JSON.stringify({ name: 'sum', type: 'module', scripts: { test: 'node --test' } }),
  'src/sum.js': 'export const sum = (a, b) => a - b;\n',
  'test/sum.test.js': `import assert from 'node:assert';
import test from 'node:test';
import { sum } from '../src/sum.js';

test('adds two numbers', () => assert.equal(sum(2, 3), 5));
`,
};

export const PATCH = `*** Begin Patch
*** Update File: src/sum.js
@@
-export const sum = (a, b) => a - b;
+export const sum = (a, b) => a + b;
*** End Patch`;

export const shell = (command: string) => ({ call: 'shell_command', args: { command } });
