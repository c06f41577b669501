/*
 * Checks resource lists, reads and change notices through the bridge calls and through the tool
 * handlers. Each test starts its own servers, whose options set how many resources they list and
 * what a read returns. The first test holds the limits from both sides, the second what the tools
 * add to a server's answer. The third covers the throttling of notices, for which it moves a fake
 * clock on by hand.
 */
import { expect, test, vi } from 'vitest';
import { type Fields, mcp } from '#bridge';
import { localServer } from '#tests/mcp';
import { useManager, work } from '../fixtures/manager';
import { mcpResourceTools } from '../tools/resource-tools';

const { desktop, start } = useManager();

async function run(name: string, args: Fields = {}) {
  const { handler } = mcpResourceTools.find(({ descriptor }) => descriptor.name === name)!;
  return JSON.parse(String(await handler(args, {})));
}

test('what is beyond a bound is refused whole', async () => {
  // `fill` repeats one object under the URI that is asked for, so 32 and 33 are told apart by
  // their count.
  const many = (count: number) => Array(count).fill({ uri: `many:${count}`, text: '' });
  const mixed = ['two:a', 'two:b'].map((uri) => ({ uri, text: 'secret' }));
  const contents = { 'many:32': many(32), 'many:33': many(33), 'two:a': mixed };
  await start(localServer('x', { resources: 500, contents }), localServer('bare'));
  const list = (id: string, cursor?: string) => desktop.call(mcp.listResources, id, cursor);
  const read = (uri: string) => desktop.call(mcp.readResource, 'x', uri);

  expect((await list('x')).items).toHaveLength(500);
  await expect(list('x', '501')).rejects.toThrow('MCP resource page returned 501 items; limit is 500');
  await expect(list('x', '')).rejects.toThrow('MCP cursor must be 1 to 4096 bytes');
  // The bad cursor goes unnoticed here: the connection is checked first, and the cursor just
  // before sending.
  await expect(list('nobody', '')).rejects.toThrow("MCP server 'nobody' is not connected");
  await expect(list('bare')).rejects.toThrow("MCP server 'bare' does not advertise resource support");

  const longest = `a:${'é'.repeat(4095)}`;
  for (const uri of [longest, 'file:///a b', 'many:32']) expect((await read(uri))[0]).toMatchObject({ uri });
  const refusals = {
    [`${longest}a`]: 'MCP resource URI exceeds the 8192-byte limit',
    'a:b\tc': 'MCP resource URI contains whitespace or control characters',
    'a/b': 'Invalid MCP resource URI: a/b',
    'many:33': 'MCP resource returned 33 content items; limit is 32',
    'two:a': "MCP server 'x' returned mismatched resource content",
  };
  for (const [uri, refusal] of Object.entries(refusals)) await expect(read(uri)).rejects.toThrow(refusal);
  // The bridge and the tool both refuse the stray `two:b`, each in its own words.
  await expect(run('read_mcp_resource', { server: 'x', uri: 'two:a' })).rejects.toThrow(
    "MCP server 'x' returned 'two:b' while reading exact URI 'two:a'",
  );
});

test('the tools say from which server everything comes', async () => {
  const uri = 'a:all';
  const contents = {
    [uri]: [
      { uri, text: 'hi' },
      { uri, blob: 'AA==', mimeType: 'IMAGE/PNG' },
      { uri, blob: 'AAAA' },
    ],
    'a:bad': [{ uri: 'a:bad', blob: 'AA=A' }],
  };
  await start(
    localServer('beta', { resources: 1, contents }),
    localServer('bare'),
    localServer('alpha', { resources: 1 }),
  );

  const page = (server: string) => ({ server, resources: [{ server, uri: 'note:0', name: '0' }] });
  // An empty server id counts as none given. `alpha` comes first though it was started last, and
  // `bare`, which has no resources, gets no page.
  expect(await run('list_mcp_resources', { server: '' })).toEqual({ pages: [page('alpha'), page('beta')] });
  expect(await run('list_mcp_resource_templates', { server: 'beta' })).toMatchObject({
    pages: [{ resourceTemplates: [{ server: 'beta', uriTemplate: 'note:{n}' }], nextCursor: 'b' }],
  });
  await expect(run('list_mcp_resources', { cursor: 'b' })).rejects.toThrow('requires an exact server id');

  const _meta = { server: 'beta' };
  // The image carries its URI in `_meta`, missing types are filled in, and `IMAGE/PNG` keeps its
  // capitals.
  expect((await run('read_mcp_resource', { server: 'beta', uri })).content).toEqual([
    { type: 'resource', resource: { uri, mimeType: 'text/plain', text: 'hi', _meta } },
    { type: 'image', data: 'AA==', mimeType: 'IMAGE/PNG', _meta: { ..._meta, uri } },
    { type: 'resource', resource: { uri, mimeType: 'application/octet-stream', blob: 'AAAA', _meta } },
  ]);
  await expect(run('read_mcp_resource', { server: 'beta', uri: 'a:bad' })).rejects.toThrow('not valid base64');
});

test('a storm of list changes is passed on at its start, and once more after two seconds', async () => {
  await start(localServer('x', { resources: 1 }));
  const updated = (uri: string) => ({ method: 'notifications/resources/updated', params: { uri } });
  const storm = Array(50).fill({ method: 'notifications/resources/list_changed' });
  // `no scheme` is not a valid URI, so its update is dropped. Updates do not pass through the
  // throttle, so `note:0` comes between the two list changes.
  await work('x', { notify: [...storm, updated('no scheme'), updated('note:0')] });
  await work('x');
  // The first notice of the storm starts a two-second interval, and the other 49 become one change
  // at its end. The timer at four seconds finds nothing due.
  vi.advanceTimersByTime(10_000);
  const changes = desktop.received(mcp.onResourceChanged).map(({ kind, uri }) => uri ?? kind);
  expect(changes).toEqual(['list-changed', 'note:0', 'list-changed']);
});
