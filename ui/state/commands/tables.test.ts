/*
 * Checks the fixed tables and the pure functions over them, with no page and no back end.
 * Importing the registry already validates the real command list once. The tests then feed in
 * altered lists, made-up key presses and search queries, and compare ids, labels and error texts.
 */
import { expect, test } from 'vitest';
import { APP_COMMANDS, commandById, searchSettings, settingsLeaf, shortcutHint } from '.';
import { commandForPress, validateCommands } from './command';

test('no two commands share an id or a shortcut', () => {
  const menu = commandById('app.commands');
  expect(() => validateCommands(APP_COMMANDS)).not.toThrow();
  expect(() => validateCommands([...APP_COMMANDS, menu])).toThrow('Duplicate command: app.commands');
  // 'shift+Ctrl+p' and the menu's 'Mod+Shift+P' both normalize to 'mod+shift+p': case, order and
  // the name of the Ctrl key make no difference. The error quotes the shortcut as it was written.
  expect(() => validateCommands([menu, { ...menu, id: 'other', shortcuts: ['shift+Ctrl+p'] }])).toThrow(
    'Conflicting shortcut: shift+Ctrl+p',
  );
  expect(shortcutHint(menu)).toBe('Ctrl+K');
  expect(() => commandById('nothing')).toThrow('Unknown command: nothing');
});

// The same 'µ' at KeyM appears twice. On the Mac its place counts, giving 'alt+mod+m', which is
// Memory; with AltGr the character stays, and 'alt+mod+µ' matches nothing.
test.each([
  ['Ctrl', 'p', 'KeyP', 'linux', 'files.find'],
  ['Meta Shift', 'P', 'KeyP', 'darwin', 'app.commands'],
  ['', 'p', 'KeyP', 'linux', undefined],
  // Cyrillic, Greek and Hebrew layouts, and a backquote that is a dead key.
  ['Ctrl', 'т', 'KeyN', 'linux', 'task.new'],
  ['Ctrl Shift', 'Γ', 'KeyG', 'win32', 'tool.review'],
  ['Ctrl', 'ת', 'Comma', 'linux', 'app.settings'],
  ['Ctrl', 'Dead', 'Backquote', 'linux', 'tool.terminal'],
  // On Dvorak the letter counts, not its place.
  ['Ctrl', 'b', 'KeyN', 'linux', 'app.sidebar'],
  ['Meta Alt', 'µ', 'KeyM', 'darwin', 'app.memory'],
  ['Meta Alt', '~', 'KeyM', 'darwin', 'app.memory'],
  // Windows reports AltGr as Ctrl with Alt.
  ['Ctrl Alt AltGraph', 'µ', 'KeyM', 'win32', undefined],
])('%s with %s at %s on %s runs %s', (modifiers, key, code, platform, id) => {
  // Also passed as `getModifierState`, so 'AltGraph' in a row's first column reaches the matcher
  // as well.
  const down = (name: string) => modifiers.split(' ').includes(name);
  const flags = { ctrlKey: down('Ctrl'), metaKey: down('Meta'), shiftKey: down('Shift'), altKey: down('Alt') };
  expect(commandForPress(APP_COMMANDS, { key, code, ...flags, getModifierState: down }, platform)?.id).toBe(id);
});

test('the settings search wants every word, and puts first the labels that begin with the query', () => {
  const found = (query: string) => searchSettings(query).map(({ label }) => label);
  // Tools moves ahead of Web Tools because its label begins with the query. The rest keep the
  // order of `SETTINGS_LEAVES`.
  expect(found('tool')).toEqual([
    'Tools',
    'Web Tools',
    'Current Info',
    'Image Generation',
    'Library',
    'Knowledge Search (RAG)',
    'Permissions',
    'World Model',
    'Timeouts',
  ]);
  expect(found(' Gen  image ')).toEqual(['Image Generation']);
  expect(found('  ')).toEqual([]);
  expect(settingsLeaf('unknown').id).toBe('general');
});
