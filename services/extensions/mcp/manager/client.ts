// The protocol library is large, so this file and the transports are loaded at the first connection, not at start.

import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { Protocol, type RequestOptions } from '@modelcontextprotocol/sdk/shared/protocol.js';
import {
  ElicitationCompleteNotificationSchema,
  type ElicitRequest,
  ElicitRequestSchema,
  ResourceListChangedNotificationSchema,
  ResourceUpdatedNotificationSchema,
  ResultSchema,
} from '@modelcontextprotocol/sdk/types.js';
import type { Fields } from '#bridge';
import { asString, isRecord, listOf } from '#services/base';
import type { McpTool } from '#services/tools';
import { emitResourceUpdate, throttleListChanges } from '../resources/changes';
import { answerElicitation, emitElicitation } from '../sign-in/elicitation';
import type { McpServerState } from './state';
import { createTransport } from './transports';

export { auth, UnauthorizedError } from '@modelcontextprotocol/sdk/client/auth.js';

const MAX_TOOL_PAGES = 20;

/** A client with its transport. It serves one attempt: after a failed one, the pair sends nothing. */
export class McpClient extends Client {
  /** Unlike `onerror`, this is silent about harmless things, such as the late answer to a cancelled request. */
  onTransportError?: (error: Error) => void;
  /** The library forgets its transport when that ends, but what a crashed server left running must still be ended. */
  readonly #transport: ReturnType<typeof createTransport>;

  constructor(
    private readonly server: McpServerState,
    private readonly signal: AbortSignal,
  ) {
    super({ name: 'oskavel', version: '1.0.0' }, { capabilities: { elicitation: { url: {} } } });
    this.#transport = createTransport(server, signal);
    this.#transport.onerror = (error) => this.onTransportError?.(error);
    // The client's own registration would answer a form with a protocol error, where a refusal is due.
    Protocol.prototype.setRequestHandler.call(this, ElicitRequestSchema, (request, { signal }) =>
      answerElicitation(server, (request as ElicitRequest).params, signal),
    );
    this.setNotificationHandler(ElicitationCompleteNotificationSchema, ({ params: { elicitationId } }) =>
      emitElicitation({ serverId: server.config.id, elicitationId, status: 'completed' }),
    );
  }

  async open(): Promise<void> {
    await this.connect(this.#transport);
    this.#wireResourceNotifications();
  }

  closeTransport(): Promise<void> {
    return this.#transport.close();
  }

  /** Why a local server's process ended. */
  get ending(): string | undefined {
    return this.#transport.ending;
  }

  /** Leaves the answer unchecked. The library would refuse all of it for one odd member, such as a tool's schema. */
  ask(method: string, params?: Fields, options?: RequestOptions): Promise<Fields> {
    return this.request({ method, params }, ResultSchema, options);
  }

  get hasTools(): boolean {
    return Boolean(this.getServerCapabilities()?.tools);
  }

  async readTools(): Promise<McpTool[]> {
    // By name, since providers refuse a request that offers one name twice.
    const tools = new Map<string, McpTool>();
    let cursor: string | undefined;
    for (let pages = 0; this.hasTools && pages < MAX_TOOL_PAGES; pages++) {
      const page = await this.ask('tools/list', cursor ? { cursor } : undefined);
      for (const { name, description, inputSchema } of listOf(page.tools).filter(isRecord)) {
        if (typeof name !== 'string' || !name) continue;
        tools.set(name, { name, description: asString(description), ...(isRecord(inputSchema) && { inputSchema }) });
      }
      cursor = asString(page.nextCursor);
      if (!cursor) break;
    }
    return [...tools.values()];
  }

  #wireResourceNotifications(): void {
    const { id } = this.server.config;
    const { listChanged, subscribe } = this.getServerCapabilities()?.resources ?? {};
    if (listChanged)
      this.setNotificationHandler(ResourceListChangedNotificationSchema, throttleListChanges(id, this.signal));
    if (subscribe) {
      this.setNotificationHandler(ResourceUpdatedNotificationSchema, ({ params }) =>
        emitResourceUpdate(id, params.uri),
      );
    }
  }
}
