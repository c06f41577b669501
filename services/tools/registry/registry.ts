import type { Fields, ToolCallRecord, ToolDescriptor, ToolStub } from '#bridge';
import type { NativeToolHandler, ToolAnswer, ToolCallContext } from '#services/base';
import { recordCallEnd, recordCallStart, type ToolCallEnd } from '../audit/lifecycle';
import { listRecentToolCalls, listToolCallsForConversation } from '../audit/store';
import { providerToolName } from '../surface/alias';
import { buildModelToolSurface, isAlreadyAvailable } from '../surface/lazy';
import { normalizeToolsForProvider, type ProviderToolEntry } from '../surface/normalize';
import { filterToolsForRole } from '../surface/roles';
import { parseSelectQuery, searchDescriptors } from '../surface/search';
import { completeDescriptor, type DescriptorInput } from './descriptors';
import { findMcpDescriptor, mcpDescriptors } from './mcp';

/** Everything that a model can call: the native tools, then those of the connected MCP servers. */
export class ToolRegistry {
  readonly #natives = new Map<string, ToolDescriptor>();
  readonly #handlers = new Map<string, NativeToolHandler>();

  /** A tool registered again keeps its place, and its handler unless a new one is given. */
  registerNative(input: DescriptorInput, handler?: NativeToolHandler): void {
    if (input.providerKind !== 'native') {
      throw new Error(`registerNative: refusing to register descriptor with providerKind="${input.providerKind}"`);
    }
    this.#natives.set(input.id, completeDescriptor(input));
    if (handler) this.#handlers.set(input.id, handler);
  }

  hasHandler(id: string): boolean {
    return this.#handlers.has(id);
  }

  async executeNative(id: string, args: Fields, context: ToolCallContext): Promise<ToolAnswer> {
    const handler = this.#handlers.get(id);
    if (!handler) throw new Error(`No handler registered for native tool: ${id}`);
    return handler(args, context);
  }

  getDescriptors(): ToolDescriptor[] {
    return [...this.#natives.values()].filter(({ enabled }) => enabled).concat(mcpDescriptors());
  }

  getStubs(): ToolStub[] {
    return this.getDescriptors().map(({ inputSchema: _, ...stub }) => stub);
  }

  /** In the order asked, leaving out unknown names. A tool answers to its alias too. */
  resolveByName(names: string[]): ToolDescriptor[] {
    const descriptors = this.getDescriptors();
    const named = (name: string) =>
      descriptors.find((tool) => tool.name === name || providerToolName(tool.name) === name);
    return names.flatMap((name) => named(name) ?? []);
  }

  /** `maxResults` cuts a keyword search only: a "select:" query brings every tool that it names. */
  search(query: string, maxResults = 10): ToolDescriptor[] {
    const names = parseSelectQuery(query);
    return names ? this.resolveByName(names) : searchDescriptors(this.getDescriptors(), query, maxResults);
  }

  /** Also finds a native tool that is not enabled. */
  getById(id: string): ToolDescriptor | undefined {
    return this.#natives.get(id) ?? findMcpDescriptor((mcpId) => mcpId === id);
  }

  /** The id of the tool that a model called, maybe by its alias. Any other name comes back unchanged. */
  resolveAlias(calledName: string): string {
    if (this.#natives.has(calledName)) return calledName;
    return findMcpDescriptor((id) => providerToolName(id) === calledName)?.id ?? calledName;
  }

  /** The full surface. */
  getNormalizedToolsForProvider(providerId: string): ProviderToolEntry[] {
    return this.normalizeDescriptors(this.getDescriptors(), providerId);
  }

  getNormalizedToolsForRole(role: string, providerId: string): ProviderToolEntry[] {
    return this.normalizeDescriptors(filterToolsForRole(this.getDescriptors(), role), providerId);
  }

  /** The lazy surface. */
  getModelToolSurface(providerId: string, options?: { unlockedNames?: Iterable<string> }): ProviderToolEntry[] {
    return buildModelToolSurface(this.getNormalizedToolsForProvider(providerId), options);
  }

  /** The tools that a `tool_search` call unlocks, under the names by which the model must call them. */
  resolveToolSearch(query: string, maxResults = 8): { name: string; description: string }[] {
    return this.search(query, maxResults)
      .filter(({ name }) => !isAlreadyAvailable(name))
      .map(({ name, description }) => ({ name: providerToolName(name), description }));
  }

  normalizeDescriptors(descriptors: ToolDescriptor[], providerId: string): ProviderToolEntry[] {
    const { tools, warnings } = normalizeToolsForProvider(descriptors, providerId);
    for (const warning of warnings) console.warn(`[tool-registry] ${warning}`);
    return tools;
  }

  /** Never throws. The tool need not be a registered one. */
  recordCallStart(record: ToolCallRecord, correlationId?: string): void {
    recordCallStart(record, this.getById(record.toolId), correlationId);
  }

  /** Never throws. */
  recordCallEnd(callId: string, end: ToolCallEnd): void {
    recordCallEnd(callId, end);
  }

  getRecentCalls(limit?: number): ToolCallRecord[] {
    try {
      return listRecentToolCalls(limit);
    } catch (error) {
      console.error('[tool-registry] getRecentCalls failed:', error);
      return [];
    }
  }

  getCallsForConversation(conversationId: string, limit?: number, offset?: number): ToolCallRecord[] {
    return listToolCallsForConversation(conversationId, limit, offset);
  }
}

/** Filled at start-up from the catalogue in app/. */
export const toolRegistry = new ToolRegistry();
