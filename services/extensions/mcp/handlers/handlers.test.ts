/*
 * Checks the handlers through the bridge with faked dialogs: which pasted entries are accepted,
 * what the user is asked before a command runs or a link opens, and what happens after a refusal.
 * Answers are queued ahead of the call that asks. A question that finds the queue empty counts as
 * refused, and answer 1 means go on. The plugin test also starts real processes and follows them
 * by their pids.
 */
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { mcp } from '#bridge';
import { resourcePath } from '#services/base';
import { setActiveWorkspace } from '#services/settings';
import { isAlive } from '#tests/commands';
import { localServer } from '#tests/mcp';
import { tempFolder, writeFiles } from '#tests/temp';
import * as plugins from '../../plugins/loader';
import { loadConfigs } from '../config/servers-file';
import { pidsIn, processOf, until, useManager, view } from '../fixtures/manager';
import { mcpManager } from '../manager/manager';
import { sanitizeAddServerInput } from './add-server';

const { desktop } = useManager();

// A string is the expected error; an object holds the fields expected beyond the defaults that the
// assertion adds. The accepted rows show the clean-up: " x " is trimmed, the number 1 drops out of
// args and A: 1 out of env, a url without a transport means streamable-http, and the unknown auth
// "basic" becomes "none".
test.each([
  [{ id: 'My Server' }, 'Connector id must be kebab-case (a-z, 0-9, -)'],
  [{ id: 'a' }, 'transport must be "stdio", "sse", or "streamable-http"'],
  [{ id: 'a', transport: 'streamable-http' }, 'sse transport requires a url'],
  [{ id: 'a', command: 'x', auth: 'oauth' }, 'stdio transport does not support hosted OAuth'],
  [
    { id: 'a', command: ' x ', args: ['b', 1], env: { A: 1 } },
    { transport: 'stdio', command: 'x', args: ['b'], env: {} },
  ],
  [
    { id: 'a', type: 'http', url: 'u', args: [] },
    { transport: 'streamable-http', url: 'u' },
  ],
  [
    { id: 'a', type: 'sse', url: 'u' },
    { transport: 'sse', url: 'u' },
  ],
  [
    { id: 'a', url: 'u', auth: 'basic' },
    { transport: 'streamable-http', url: 'u' },
  ],
])('the pasted entry %j', (input, outcome) => {
  if (typeof outcome === 'string') expect(() => sanitizeAddServerInput(input)).toThrow(outcome);
  else expect(sanitizeAddServerInput(input)).toEqual({ id: 'a', name: 'a', auth: 'none', enabled: true, ...outcome });
});

test("a local command is shown as it will run before it is saved, and its variables' values never reach the page", async () => {
  const { path } = setActiveWorkspace(tempFolder());
  // The first argument hides a line break and a right-to-left override, which could make the
  // dialog show something other than what runs. "./" stands for the workspace folder.
  const entry = { id: 'files', command: 'serve', args: ['-y\n\u202e', './'], env: { TOKEN: 'secret' }, enabled: false };
  await expect(desktop.call(mcp.addServer, entry)).rejects.toThrow(
    'Connector not added — local command was not approved.',
  );
  // The doubled backslashes expect the escapes as literal text, so the command stays on one line.
  // The variable is listed by name, without "secret".
  const shown = `serve -y\\u{a}\\u{202e} ${path}\n\nIt sets these environment variables, which can change what it runs: TOKEN\n\n`;
  // Button 0 is the default and refuses, so pressing Enter by habit approves nothing.
  expect(desktop.dialogs.asked).toMatchObject([{ detail: expect.stringContaining(shown), defaultId: 0 }]);
  expect(loadConfigs()).toEqual([]);

  // Two approvals are queued, so the second add cannot fail for a refusal: only the duplicate id
  // is left as the reason.
  desktop.dialogs.answers.push(1, 1);
  await desktop.call(mcp.addServer, entry);
  await expect(desktop.call(mcp.addServer, entry)).rejects.toThrow('Connector "files" already exists');
  // The escapes are for display only. The file keeps the raw first argument, while "./" is saved
  // as the absolute workspace path.
  expect(loadConfigs()).toMatchObject([{ args: [entry.args[0], path], env: entry.env }]);
  // toEqual treats an undefined member as absent, so this line fails if the list carries any env
  // at all.
  expect(await desktop.call(mcp.list)).toEqual([
    { ...loadConfigs()[0], env: undefined, status: 'disconnected', authStatus: 'not-required' },
  ]);
});

test("a plugin's command runs once it is approved, until it changes or the plugin is switched off", async () => {
  const [rootPath, pidFile] = [tempFolder(), join(tempFolder(), 'pids')];
  const enabled = vi.spyOn(plugins, 'enabledPluginRoots').mockReturnValue([{ pluginId: 'acme', rootPath }]);
  // The byte order mark in front checks that a connector file saved with one still loads.
  const connectors = (...entries: object[]) => ({ 'connectors.json': `\uFEFF${JSON.stringify(entries)}` });
  const [shipped, db] = [localServer('shipped'), localServer('db', { pidFile })];
  const unapproved = { status: 'disconnected', error: 'Not approved. Press Reconnect to review the command.' };
  // The same entry also lies in the app's own resources, and it connects below with no answer
  // queued. The db entry exists only in the plugin's root and has to be approved.
  writeFiles(resourcePath('plugins', 'acme'), connectors(shipped));
  // The third entry is invalid, and must not keep the two before it from loading.
  writeFiles(rootPath, connectors(shipped, db, { id: 'no transport' }));
  await mcpManager.initialize();
  await until(() => view('acme:shipped').status === 'connected');
  const kept = await processOf('acme:shipped');

  // The queue is empty, so this is a refusal. The empty pid file proves that the command never
  // ran, not even briefly.
  await expect(desktop.call(mcp.reconnect, 'acme:db')).rejects.toThrow('local command was not approved');
  expect([view('acme:db'), pidsIn(pidFile)]).toMatchObject([unapproved, []]);
  desktop.dialogs.answers.push(1);
  await desktop.call(mcp.reconnect, 'acme:db');
  await desktop.call(mcp.reconnect, 'acme:db');
  // Two questions for three reconnects: one refused, one approved, and none for the last, since
  // the approval still holds.
  expect([view('acme:db').status, desktop.dialogs.asked.length]).toEqual(['connected', 2]);

  // Only the environment differs, yet that voids the approval: the running process must end and
  // the connector waits for a new review.
  writeFiles(rootPath, connectors(shipped, { ...db, env: { NODE_OPTIONS: '--inspect' } }));
  await mcpManager.refreshPluginConnectors();
  expect([view('acme:db'), pidsIn(pidFile).filter(isAlive)]).toMatchObject([unapproved, []]);
  // The unchanged neighbour keeps its very process, so a refresh does not restart everything.
  expect(await processOf('acme:shipped')).toEqual(kept);

  enabled.mockReturnValue([]);
  await mcpManager.refreshPluginConnectors();
  expect([mcpManager.getServers(), isAlive(kept.pid)]).toEqual([[], false]);
});

test('only a plain web link opens, and only after the question', async () => {
  const open = (uri: string) => desktop.call(mcp.openResource, 'x', uri);
  await expect(open('file:///etc/passwd')).rejects.toThrow('Only HTTP(S)');
  await expect(open('https://me@a.test/')).rejects.toThrow('containing credentials');
  await expect(open('https://a.test/no')).rejects.toThrow('Open cancelled by user.');
  desktop.dialogs.answers.push(1);
  await open('https://a.test/yes');
  // Four links but two questions: the file link and the one with a user name are refused before
  // anybody is asked.
  expect([desktop.dialogs.asked.length, desktop.opener.opened]).toEqual([2, ['https://a.test/yes']]);
});
