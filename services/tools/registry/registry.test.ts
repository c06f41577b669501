/*
 * Exercises the registry from registration up to the calls of the interface. Small helpers build
 * native descriptors and put them into a fresh registry, while MCP servers are faked by filling
 * the module-wide `mcpTools` slot, which is emptied again when the test finishes. The cases then
 * follow a tool through lookup, aliasing, search, schema clean-up and role filtering, and compare
 * mostly names and their order, because the order is part of what the registry promises.
 */
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { type Fields, type ToolRisk, tools } from '#bridge';
import { nativeTool } from '#services/base';
import { useDesktop } from '#tests/desktop';
import type { ProviderToolEntry } from '../surface/normalize';
import { type DescriptorInput, isParallelizableDescriptor } from './descriptors';
import { registerToolsHandlers } from './handlers';
import { type McpTool, mcpTools } from './mcp';
import { ToolRegistry } from './registry';

const desktop = useDesktop();

/**
 * Only the descriptor is kept and the handler is dropped, so a tool made here cannot be executed
 * unless the test registers a handler itself. `facts` is spread last and can replace any field.
 */
function native(name: string, facts: Partial<DescriptorInput> = {}): DescriptorInput {
  const plain = { name, title: name, description: '', inputSchema: {}, risks: [], requiresApproval: false };
  return { ...nativeTool(plain, () => '').descriptor, ...facts };
}

/**
 * The order of the arguments becomes the order in which the registry lists the tools.
 */
function registryOf(...descriptors: DescriptorInput[]): ToolRegistry {
  const registry = new ToolRegistry();
  for (const descriptor of descriptors) registry.registerNative(descriptor);
  return registry;
}

/** Answers the function that disconnects the servers. */
function connect(servers: Record<string, McpTool[]>): () => void {
  const getAllTools = () => Object.entries(servers).map(([serverId, tools]) => ({ serverId, tools }));
  const disconnect = mcpTools.fill({ getAllTools, callTool: async () => '' });
  // The slot outlives a single test, so the servers must go even when an expectation fails before
  // `disconnect` is called.
  onTestFinished(disconnect);
  return disconnect;
}

const names = (list: { name: string }[]) => list.map(({ name }) => name);
const entryNames = (entries: ProviderToolEntry[]) => entries.map((entry) => entry.function.name);

describe('registration', () => {
  // Tags come in a fixed order: provider kind, risks as declared, then the flags. In the last row
  // an explicit `mutates: false` beats the value of true that the write risk would give.
  test.each<[ToolRisk[], Partial<DescriptorInput>, string, boolean]>([
    [['read', 'network'], { parallelizable: true }, 'native read network parallelizable', true],
    [['secret'], { parallelizable: true }, 'native secret parallelizable', false],
    [['read'], { parallelizable: true, requiresApproval: true }, 'native read approval-required parallelizable', false],
    [['write', 'destructive'], { lazy: true }, 'native write destructive lazy mutates', false],
    [['write'], { mutates: false }, 'native write', false],
  ])('risks %j with %j', (risks, facts, tags, parallel) => {
    const descriptor = registryOf(native('tool', { risks, ...facts })).getById('tool');
    expect(descriptor?.tags.join(' ')).toBe(tags);
    expect(isParallelizableDescriptor(descriptor)).toBe(parallel);
  });

  test('a tool registered again keeps its place and handler; one that is not enabled is only found by id', async () => {
    const registry = new ToolRegistry();
    registry.registerNative(native('a'), async ({ word }, { callId }) => `${word} ${callId}`);
    registry.registerNative(native('b'));
    registry.registerNative(native('off', { enabled: false }));
    // Setting an existing key of a Map keeps its position, so "Again" is still listed before "b".
    // No handler is passed, which leaves the first one in place.
    registry.registerNative(native('a', { title: 'Again' }));
    expect(() => registry.registerNative(native('c', { providerKind: 'mcp' }))).toThrow('providerKind="mcp"');

    expect(registry.getStubs().map(({ title }) => title)).toEqual(['Again', 'b']);
    expect(registry.getById('off')).toBeDefined();
    // The answer "hi c1" joins a word from the arguments with an id from the context, so it shows
    // that both reach the old handler.
    expect(await registry.executeNative('a', { word: 'hi' }, { callId: 'c1' })).toBe('hi c1');
    await expect(registry.executeNative('b', {}, {})).rejects.toThrow('No handler registered for native tool: b');
  });
});

describe('MCP tools', () => {
  test('they come and go with their server, and only those that act on a page of the browser server mutate', async () => {
    const registry = registryOf(native('first'));
    const listed = ['click', 'browser_click', 'browser_file_upload', 'browser_navigate'].map((name) => ({ name }));
    const disconnect = connect({ chrome: listed, other: listed });

    const mutating = registry.getDescriptors().filter(({ mutates }) => mutates);
    // The "browser_" prefix is removed before the lookup, so `click` and `browser_click` both
    // count as acting on a page. The server "other" lists the same names, but its tools carry only
    // the network risk.
    expect(names(mutating)).toEqual(['chrome__click', 'chrome__browser_click', 'chrome__browser_file_upload']);
    expect(mutating[0]?.tags.join(' ')).toBe('mcp destructive write network approval-required lazy mutates');
    expect(registry.getById('other__click')).toMatchObject({ title: 'click', description: '', risks: ['network'] });

    disconnect();
    expect(names(registry.getDescriptors())).toEqual(['first']);
    // With the slot empty again, its fallback answers, and that one rejects every call.
    await expect(mcpTools.get().callTool('chrome', 'click', {})).rejects.toThrow(
      "MCP server 'chrome' is not connected",
    );
  });

  test('a name that providers refuse is offered, found and unlocked under an alias that leads back to it', () => {
    const registry = new ToolRegistry();
    // With the prefix "s__" this makes a name of 73 characters, which the alias has to bring down
    // to 64.
    const long = 'x'.repeat(70);
    // The first two servers differ only in a character that an alias cannot hold, so replacing it
    // alone would give both tools the same name.
    connect({ 'kit:a__b': [{ name: 'send' }], 'kit.a__b': [{ name: 'send' }], s: [{ name: long }, { name: 'ok' }] });

    const offered = entryNames(registry.getNormalizedToolsForProvider('openai'));
    const alias = offered[0]!;
    expect(alias).toMatch(/^kit_a__b__send_[0-9a-f]{8}$/);
    expect(offered[2]).toHaveLength(64);
    // The lookup takes the first tool whose alias matches. If the two kit aliases were equal, both
    // would lead to `kit:a__b__send`.
    const ids = offered.map((name) => registry.resolveAlias(name));
    expect(ids).toEqual(['kit:a__b__send', 'kit.a__b__send', `s__${long}`, 's__ok']);
    expect(registry.resolveAlias('unknown')).toBe('unknown');
    // The server id itself contains "__", so the id cannot simply be split there. The descriptor
    // carries both parts separately.
    expect(registry.getById(ids[0]!)?.mcp).toEqual({ serverId: 'kit:a__b', toolName: 'send' });

    // A tool can be selected and unlocked by its alias or by its real id, and the model sees the
    // alias either way.
    for (const name of [alias, ids[0]!]) {
      expect(names(registry.resolveToolSearch(`select:${name}`))).toEqual([alias]);
      const surface = registry.getModelToolSurface('openai', { unlockedNames: [name] });
      expect(entryNames(surface)).toEqual([alias, 'tool_search']);
    }
  });
});

describe('search', () => {
  const registry = registryOf(
    native('notes', { description: 'An IMAGE of words' }),
    native('fetch', { risks: ['network'] }),
    native('view_image'),
    native('image_generate'),
    native('image'),
  );

  // A maximum of 0 does not cut the list. Naming "network" twice lifts `fetch` above `view_image`
  // and `image_generate`, which come before it when the word is given once. The select query
  // returns two tools despite its maximum of 1.
  test.each<[string, number, string[]]>([
    ['Image, network', 0, ['image', 'view_image', 'image_generate', 'fetch', 'notes']],
    ['image/network network', 2, ['image', 'fetch']],
    [' SELECT:image, nothing,notes', 1, ['image', 'notes']],
    ['select:', 10, []],
    [' ,/ ', 10, []],
  ])('%j with a maximum of %i', (query, maximum, found) => {
    expect(names(registry.search(query, maximum))).toEqual(found);
  });

  test('core tools count towards the maximum, but are not unlocked', () => {
    // The search stops at `image`, `view_image` and `image_generate`. The core tool `view_image`
    // is removed only afterwards, so two remain and `notes` does not move up.
    expect(names(registry.resolveToolSearch('image', 3))).toEqual(['image', 'image_generate']);
  });
});

describe('schemas for providers', () => {
  test('unsupported keywords go, while properties of the same names and the original stay', () => {
    const inputSchema = {
      $schema: 'draft',
      definitions: { a: { anyOf: [] } },
      properties: { not: { pattern: 'a', not: {} }, anyOf: { items: [{ $id: 'x', type: 'string' }, true] } },
      additionalProperties: false,
    };
    // A deep copy is needed, since a second reference would change along with the schema if the
    // clean-up edited it in place.
    const before = structuredClone(inputSchema);
    const [entry] = registryOf(native('tool', { inputSchema })).getNormalizedToolsForProvider('p');
    // Directly under `properties` a key is a name, so `not` and `anyOf` survive there, while the
    // keyword `not` one level deeper goes. The missing `type` is filled in at the top.
    expect(entry?.function.parameters).toEqual({
      type: 'object',
      properties: { not: { pattern: 'a' }, anyOf: { items: [{ type: 'string' }, true] } },
      additionalProperties: false,
    });
    expect(inputSchema).toEqual(before);
  });

  // An `anyOf` inside a schema that is really used cannot just be removed, unlike the one under
  // `definitions` in the test above, which goes with its parent.
  test.each<[unknown, string, string]>([
    [{ properties: { a: { items: [{ anyOf: [] }] } } }, 'uses unsupported structural keyword "anyOf"', '"anyOf"'],
    [[], 'missing or invalid inputSchema', 'has missing or invalid inputSchema'],
  ])('%j drops an ordinary tool, and is an error in a core tool', (schema, warning, error) => {
    const warn = vi.spyOn(console, 'warn');
    const surface = (name: string) =>
      registryOf(native(name, { inputSchema: schema as Fields }), native('fine')).getNormalizedToolsForProvider('p');
    expect(entryNames(surface('odd'))).toEqual(['fine']);
    // The warnings are compared before the core tool is tried, and there must be exactly one.
    expect(warn.mock.calls).toEqual([[`[tool-registry] Dropping tool "odd" — ${warning} (provider "p").`]]);
    expect(() => surface('apply_patch')).toThrow(error);
  });
});

test.each([
  ['reviewer', ['look']],
  ['planner', ['look', 'update_plan']],
  ['coder', ['look', 'update_plan', 'apply_patch']],
])('the role %s gets %j', (role, offered) => {
  // Both writers declare the same risk, so only their names can explain why the planner gets one
  // and not the other.
  const writers = ['update_plan', 'apply_patch'].map((name) => native(name, { risks: ['write'] }));
  expect(entryNames(registryOf(native('look'), ...writers).getNormalizedToolsForRole(role, 'p'))).toEqual(offered);
});

test('the interface lists, resolves and searches the tools', async () => {
  registerToolsHandlers();
  // Twelve tools are more than the default maximum of 10, which makes the cut visible in the
  // search below.
  connect({ s: Array.from({ length: 12 }, (_, index) => ({ name: `t${index}` })) });

  expect((await desktop.call(tools.list))[0]).not.toHaveProperty('inputSchema');
  expect((await desktop.call(tools.get, 's__t1')).inputSchema).toEqual({ type: 'object', properties: {} });
  // Unknown names are skipped without an error, and a name asked twice is answered twice.
  expect(names(await desktop.call(tools.resolve, ['s__t2', 'x', 's__t1', 's__t2']))).toEqual([
    's__t2',
    's__t1',
    's__t2',
  ]);
  expect(await desktop.call(tools.search, { query: 'mcp', maxResults: 0 })).toHaveLength(10);

  // `tool_search` is added to the lazy surface only and is not registered, so it has no descriptor
  // to get.
  await expect(desktop.call(tools.get, 'tool_search')).rejects.toThrow('Unknown tool: tool_search');
  // The casts get past the types, as the checks have to hold for what arrives at run time.
  await expect(desktop.call(tools.resolve, 'x' as never)).rejects.toThrow('expects an array of names');
  await expect(desktop.call(tools.search, null as never)).rejects.toThrow('expects { query: string }');
});
