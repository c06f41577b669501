import { expect, test } from 'vitest';
import { importViolation } from './layers.js';

test.each([
  ['services/exec/a.ts', '#services/db', true],
  ['services/exec/snip/a.ts', '../launch/b', true],
  ['app/main.ts', '#platform/desktop', true],
  ['services/db/a.test.ts', '#services/exec', true],
  ['services/db/a.ts', '#services/event-log', false],
  ['services/db/a.ts', '#services/db', false],
  ['services/exec/a.ts', '../db/connection', false],
  ['services/exec/a.ts', '#platform/desktop', false],
  ['services/exec/a.ts', '#tests/temp', false],
  ['services/unknown/a.ts', '#services/base', false],
  ['platform/a.ts', '#services/base', false],
  ['worker/a.ts', '#platform', false],
  ['ui/a.tsx', '../platform/index', false],
  ['ui/a.tsx', 'node:fs', false],
  ['bridge/a.ts', 'react', false],
])('%s importing %s is allowed: %s', (file, specifier, allowed) => {
  expect(importViolation(file, specifier) === undefined).toBe(allowed);
});
