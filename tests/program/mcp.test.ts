// MCP servers in the real program: a fake one, and published ones, each used by a model in a real turn.

import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { chat, conversation, type Fields, mcp, permissions, settings, tools } from '#bridge';
import { isAlive } from '#tests/commands';
import { REPOSITORY } from '#tests/fakes/desktop';
import { localServer, writeServerList } from '#tests/mcp';
import { keylessUserData } from '#tests/program';
import { startScriptedProvider } from '#tests/provider';
import { launchProgram } from '#tests/running';
import { tempFolder, writeFiles } from '#tests/temp';

const published = (name: string) => join(REPOSITORY, 'node_modules/@modelcontextprotocol', name, 'dist/index.js');
/**
 * The spread comes first, so the entry keeps the other fields of a local server and takes the
 * given arguments instead of its own.
 */
const publishedEntry = (id: string, ...args: string[]) => ({ ...localServer(id), args });

/** The server takes no port 0, so a preloaded script gives it a free one, and tells which. */
async function startEverythingOverHttp(): Promise<string> {
  // The replacement ignores whatever arguments the server passes to `listen`, its port and
  // callback included. Port 0 lets the system choose a free one, which is known once listening has
  // begun and is then sent to the parent.
  const preload = `import { Server } from 'node:http';
    const { listen } = Server.prototype;
    Server.prototype.listen = function () { return listen.call(this, 0, '127.0.0.1', () => process.send(this.address().port)); };`;
  const args = [
    '--import',
    `data:text/javascript,${encodeURIComponent(preload)}`,
    published('server-everything'),
    'streamableHttp',
  ];
  // The fourth stdio entry opens the IPC channel, without which the child would have no
  // `process.send`.
  const child = spawn(process.execPath, args, { stdio: ['ignore', 'ignore', 'ignore', 'ipc'] });
  onTestFinished(() => void child.kill('SIGKILL'));
  return `http://127.0.0.1:${(await once(child, 'message'))[0]}/mcp`;
}

test('a broken server list is repaired, and a model uses the tools and resources of its servers', async () => {
  const [userData, files] = [keylessUserData(), tempFolder()];
  // The comma before the closing bracket makes this invalid JSON, although the entry itself is
  // sound.
  const broken = `[${JSON.stringify(localServer('x'))},]`;
  writeFiles(userData, { 'mcp-servers.json': broken });
  writeFiles(files, { 'note.txt': 'A note' });
  const [program, provider, url] = await Promise.all([
    launchProgram({ userData }),
    startScriptedProvider({ strict: true }),
    startEverythingOverHttp(),
  ]);
  onTestFinished(() => provider.close());

  const refusal = { success: false, error: expect.stringContaining('JSON') };
  expect(await program.ask(mcp.list)).toEqual(refusal);
  expect(await program.ask(mcp.addServer, { id: 'web', url })).toEqual(refusal);
  // Adding a server must not write over a list that could not be parsed, or the entries in it
  // would be lost.
  expect(readFileSync(join(userData, 'mcp-servers.json'), 'utf8')).toBe(broken);

  const content = [
    { type: 'text', text: 'one' },
    { type: 'image', mimeType: 'image/png', data: 'AA==' },
    { type: 'text', text: 'two' },
  ];
  // The list is replaced while the program runs, and the requests that follow work without a
  // restart.
  writeServerList(userData, [
    localServer('x', { tools: ['a__b', 'work'], results: { a__b: { content } } }),
    publishedEntry('all', published('server-everything')),
    publishedEntry('files', published('server-filesystem'), files),
  ]);
  await program.call(mcp.list);
  await program.call(mcp.addServer, { id: 'web', url });
  const states = async () => (await program.call(mcp.list)).map(({ id, status }) => `${id} ${status}`);
  // 'node-repl' is in neither the file nor a request: the program brings it along. The order is
  // that of the list, with the server added last at the end.
  await expect
    .poll(states, { timeout: 90_000 })
    .toEqual(['x', 'all', 'files', 'node-repl', 'web'].map((id) => `${id} connected`));

  await program.call(settings.set, { ...provider.settings, toolSurface: 'full', debugTrace: true });
  const conversationId = (await program.call(conversation.create, provider.model)).id;
  // Answers the tool's result as the model gets it. The policy is set first so that the call needs
  // no approval. A turn makes two requests: the first is answered with the call, and the second
  // carries the result as its last message.
  async function run(call: string, args: Fields = {}): Promise<string> {
    await program.call(permissions.setGlobalPolicy, call, 'allow');
    provider.script({ call, args }, 'Done');
    await program.call(chat.send, { conversationId, model: provider.model, content: 'Go' });
    return String(provider.chats.at(-1)!.messages.at(-1)!.content);
  }

  // The tool's own name holds the separator, so the full name must be split at its first double
  // underscore. Texts are joined ahead of the note on the image, although the image came between
  // them.
  expect(await run('x__a__b', { password: 'hunter2' })).toBe('one\ntwo\n[image image/png not shown]');
  await program.printed(/mcp\.callTool\.complete/g);
  // The trace of this call has been printed by now, so the check covers it: the argument's value
  // must not be in it.
  expect(program.output()).not.toContain('hunter2');

  const pushed = async () => (await program.received(mcp.onStatusChanged)).filter(({ serverId }) => serverId === 'x');
  // Statuses pushed while connecting at the start are counted here and cut off below, so the list
  // shows just what follows the kill.
  const heard = (await pushed()).length;
  // The `work` tool answers with the process id of its server, which makes it possible to kill
  // exactly that process.
  process.kill(JSON.parse(await run('x__work')).pid, 'SIGKILL');
  await expect
    .poll(async () => (await pushed()).slice(heard).map(({ status }) => status))
    .toEqual(['disconnected', 'connecting', 'connected']);
  // The id is that of the process started after the kill. It is kept to show at the end that
  // stopping the program also ends a reconnected server.
  const { pid } = JSON.parse(await run('x__work'));

  // The same published server is used over stdio as 'all' and over HTTP as 'web', so both
  // transports must give equal results.
  for (const server of ['all', 'web']) {
    expect(await run(`${server}__echo`, { message: 'hello' })).toBe('Echo: hello');
    const [{ uri }] = JSON.parse(await run('list_mcp_resources', { server })).pages[0].resources;
    expect(JSON.parse(await run('read_mcp_resource', { server, uri })).content).toMatchObject([{ resource: { uri } }]);
  }
  expect(await run('files__read_text_file', { path: join(files, 'note.txt') })).toBe('A note');
  expect(await run('node-repl__js', { code: '6 * 7' })).toBe('42');
  const repl = (await program.call(tools.list)).find(({ id }) => id === 'node-repl__js');
  expect(repl).toMatchObject({ risks: ['destructive', 'write', 'network'], mutates: true });

  expect(await program.stop()).toBe(0);
  await expect.poll(() => isAlive(pid)).toBe(false);
}, 240_000);
