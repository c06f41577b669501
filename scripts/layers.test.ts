/*
 * Pins down which imports importViolation accepts between the folders of the program. Each row
 * names an importing file, the specifier it uses and whether that is allowed, and an allowed
 * import is one for which undefined comes back. No file is read here: the paths and specifiers are
 * plain text.
 */
import { expect, test } from 'vitest';
import { importViolation } from './layers.js';

// A relative specifier counts by where it leads: from services/exec, '../db/connection' reaches
// into another service and is refused, while '#services/db' passes. Test files and test pages get
// more freedom than their neighbours.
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
  ['ui/main.tsx', '#ui/frame', true],
  ['ui/main.tsx', './kit/styles.css', true],
  ['ui/state/chat/a.ts', '#ui/kit', true],
  ['ui/state/chat/a.ts', '../toasts', true],
  ['ui/kit/a.tsx', 'react-dom/client', true],
  ['ui/kit/a.test-page.tsx', '#ui/state', true],
  ['ui/kit/a.tsx', '#ui/state', false],
  ['ui/kit/a.tsx', '../state/toasts', false],
  ['ui/kit/a.tsx', '../main', false],
  ['ui/state/a.ts', 'openai', false],
  ['platform/page/dialogs/a.ts', '../../link', true],
  ['platform/page/a.ts', '../server', false],
  ['platform/server/a.ts', '../page/guards', false],
])('%s importing %s is allowed: %s', (file, specifier, allowed) => {
  expect(importViolation(file, specifier) === undefined).toBe(allowed);
});
