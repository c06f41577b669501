/*
 * Calls the registered handlers through the desktop fixture and compares their answers with the
 * defaults, first for files written by hand, then for one that the set handler wrote. Both tests
 * meet at `statusline.md` in the user data folder, which is read afresh at each get.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { beforeEach, expect, test } from 'vitest';
import { DEFAULT_STATUSLINE_CONFIG as DEFAULTS, statusline } from '#bridge';
import { userDataPath } from '#services/base';
import { useDesktop } from '#tests/desktop';
import { registerStatusLineHandlers } from './status-line';

const desktop = useDesktop();
beforeEach(registerStatusLineHandlers);

// In the first row " Model " becomes `model`, the second `model` is dropped as a duplicate, and
// `foo` and 7 name no slot. The unclosed list in the last row fails to parse, so the source is
// "default".
test.each([
  ['slots: [" Model ", tokens, model, foo, 7]', { slots: ['model', 'tokens'], source: 'user' }],
  ['slots: []\nformats: 3', { source: 'user' }],
  [
    'formats: { context: "   ", model: " {name} ", foo: x, rag: 7 }',
    { formats: { ...DEFAULTS.formats, model: ' {name} ' }, source: 'user' },
  ],
  ['slots: [rag', { source: 'default' }],
])('a hand-written file is read leniently: %s', async (block, differences) => {
  writeFileSync(userDataPath('statusline.md'), `---\n${block}\n---\nnotes`);
  expect(await desktop.call(statusline.get)).toEqual({ ...DEFAULTS, ...differences });
});

test('what is set reads back, and setting nothing restores the defaults', async () => {
  expect(await desktop.call(statusline.get)).toEqual(DEFAULTS);

  // The template holds a comment sign and a front matter fence, so it survives only if the writer
  // escapes both.
  const saved = await desktop.call(statusline.set, { slots: ['rag'], formats: { rag: ' {count}: #\n---\n' } });
  expect(saved).toEqual({
    slots: ['rag'],
    formats: { ...DEFAULTS.formats, rag: ' {count}: #\n---\n' },
    source: 'user',
  });
  expect(await desktop.call(statusline.get)).toEqual(saved);
  const available = await desktop.call(statusline.availableSlots);
  expect(readFileSync(userDataPath('statusline.md'), 'utf8')).toContain(`Available slots: ${available.join(', ')}.`);

  await desktop.call(statusline.set);
  expect(await desktop.call(statusline.get)).toEqual({ ...DEFAULTS, source: 'user' });
});
