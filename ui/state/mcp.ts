/*
 * Holds the MCP servers, the resources browsed on each, and one resource preview. Requests go out
 * through `window.api.mcp`, and their answers land in the state next to the status, authorization
 * and elicitation events that the `update` actions take in. Slow reads are guarded by identity: a
 * read puts a fresh object into the state, and its answer counts only while that same object is
 * still there.
 */
import { create } from 'zustand';
import type {
  IpcResult,
  McpAuthSnapshot,
  McpElicitationEvent,
  McpResource,
  McpResourceContent,
  McpResourceTemplate,
  McpServerView,
  McpStatusEvent,
} from '#bridge';
import { request } from './request';

/** The pages that were read of one server's two lists. A cursor is absent once the last page is in. */
interface McpResourceInventory {
  resources: McpResource[];
  resourceTemplates: McpResourceTemplate[];
  nextResourceCursor?: string;
  nextTemplateCursor?: string;
  loading: boolean;
  error?: string;
}

interface McpResourcePreview {
  serverId: string;
  uri: string;
  contents: McpResourceContent[];
  loading: boolean;
  error?: string;
}

/**
 * One shared object stands in for every server without an inventory, so asking twice gives the
 * same reference. It must not be changed in place.
 */
export const EMPTY_INVENTORY: McpResourceInventory = { resources: [], resourceTemplates: [], loading: false };

/** The connectors. Failures show in its own fields, never as toasts. */
interface McpStore {
  servers: McpServerView[];
  loaded: boolean;
  /** Why the last load of `servers` failed. */
  listError?: string;
  /** By server, like `latestElicitation`. A server that was never browsed has none. */
  inventories: Record<string, McpResourceInventory>;
  preview: McpResourcePreview | null;
  latestElicitation: Record<string, McpElicitationEvent>;

  loadServers(): Promise<void>;
  updateServerStatus(event: McpStatusEvent): void;
  updateAuthStatus(event: McpAuthSnapshot): void;
  updateElicitation(event: McpElicitationEvent): void;
  reconnect(serverId: string): Promise<void>;
  reauthorize(serverId: string): Promise<IpcResult<McpAuthSnapshot>>;
  loadInventory(serverId: string): Promise<void>;
  loadMoreResources(serverId: string): Promise<void>;
  loadMoreTemplates(serverId: string): Promise<void>;
  readResource(serverId: string, uri: string): Promise<void>;
  closePreview(): void;
}

export const useMcpStore = create<McpStore>((set, get) => {
  const inventoryOf = (serverId: string) => get().inventories[serverId] ?? EMPTY_INVENTORY;

  // An id that is not in the list changes no server, so an event that arrives before the first
  // load has no effect.
  function changeServer(serverId: string, change: Partial<McpServerView>): void {
    set({ servers: get().servers.map((server) => (server.id === serverId ? { ...server, ...change } : server)) });
  }

  /** Marks the inventory as loading until `read` answers its change. A read that a later one overtook is dropped. */
  async function readInto(serverId: string, read: () => Promise<Partial<McpResourceInventory>>): Promise<void> {
    // Reads the map at the moment of storing, so a change made to another server's inventory
    // during the wait is kept.
    const store = (next: McpResourceInventory) => set({ inventories: { ...get().inventories, [serverId]: next } });
    // Keeps the items already read while the next ones load. The object is also the ticket of this
    // read: line up a second read and it stores another object, which makes this one stale.
    const loading = { ...inventoryOf(serverId), loading: true, error: undefined };
    store(loading);
    const change = await read();
    // The change is laid over the earlier inventory, so a failure that answers only `error` leaves
    // the lists and cursors as they were.
    if (inventoryOf(serverId) === loading) store({ ...loading, ...change, loading: false });
  }

  return {
    servers: [],
    loaded: false,
    inventories: {},
    preview: null,
    latestElicitation: {},

    async loadServers() {
      const answer = await request(window.api.mcp.list());
      // A failure sets only `listError`. The servers from an earlier load stay, and so does
      // `loaded`.
      set(answer.success ? { servers: answer.data, loaded: true, listError: undefined } : { listError: answer.error });
    },

    // An event without an error writes undefined over the old one, so a recovered server loses its
    // message.
    updateServerStatus: ({ serverId, status, error }) => changeServer(serverId, { status, error }),
    updateAuthStatus: ({ serverId, status, error }) => changeServer(serverId, { authStatus: status, authError: error }),
    updateElicitation: (event) => set({ latestElicitation: { ...get().latestElicitation, [event.serverId]: event } }),

    async reconnect(serverId) {
      // Shown at once, before the request is answered. The reload below replaces it with the
      // status that the list reports.
      changeServer(serverId, { status: 'connecting' });
      await request(window.api.mcp.reconnect(serverId));
      // The attempt may end without a status event.
      await get().loadServers();
    },

    async reauthorize(serverId) {
      changeServer(serverId, { authStatus: 'authorizing', authError: undefined });
      const answer = await request(window.api.mcp.reauthorize(serverId));
      await get().loadServers();
      // The answer is returned after the reload, so the caller can tell a refusal from a success
      // once the list has been asked for again.
      return answer;
    },

    loadInventory: (serverId) =>
      readInto(serverId, async () => {
        const [resources, templates] = await Promise.all([
          request(window.api.mcp.listResources(serverId)),
          request(window.api.mcp.listResourceTemplates(serverId)),
        ]);
        // The two lists are taken together or not at all: if either request fails, both stay as
        // they were. When both fail, the error of the resources is the one shown.
        if (!resources.success) return { error: resources.error };
        if (!templates.success) return { error: templates.error };
        return {
          resources: resources.data.items,
          resourceTemplates: templates.data.items,
          nextResourceCursor: resources.data.nextCursor,
          nextTemplateCursor: templates.data.nextCursor,
        };
      }),

    async loadMoreResources(serverId) {
      const { resources, nextResourceCursor, loading } = inventoryOf(serverId);
      // Without a cursor there is no further page. The check of `loading` matters as well: a
      // second read would overtake the first, whose page would then be dropped.
      if (!nextResourceCursor || loading) return;
      await readInto(serverId, async () => {
        const page = await request(window.api.mcp.listResources(serverId, nextResourceCursor));
        if (!page.success) return { error: page.error };
        // On the last page `nextCursor` is absent, and writing that undefined over the old cursor
        // ends the paging.
        return { resources: [...resources, ...page.data.items], nextResourceCursor: page.data.nextCursor };
      });
    },

    async loadMoreTemplates(serverId) {
      const { resourceTemplates: templates, nextTemplateCursor, loading } = inventoryOf(serverId);
      // Both lists share one `loading` flag, so this does nothing while a page of resources is
      // being read, and the other way round.
      if (!nextTemplateCursor || loading) return;
      await readInto(serverId, async () => {
        const page = await request(window.api.mcp.listResourceTemplates(serverId, nextTemplateCursor));
        if (!page.success) return { error: page.error };
        return { resourceTemplates: [...templates, ...page.data.items], nextTemplateCursor: page.data.nextCursor };
      });
    },

    async readResource(serverId, uri) {
      // A new object for each call, so even opening the same resource twice makes the first answer
      // stale.
      const preview = { serverId, uri, contents: [], loading: true };
      set({ preview });
      const answer = await request(window.api.mcp.readResource(serverId, uri));
      // The user may have closed it, or opened another.
      if (get().preview !== preview) return;
      // On a failure the contents stay empty and the error stands beside them.
      const outcome = answer.success ? { contents: answer.data } : { error: answer.error };
      set({ preview: { ...preview, ...outcome, loading: false } });
    },

    closePreview: () => set({ preview: null }),
  };
});
