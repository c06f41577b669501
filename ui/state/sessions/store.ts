// The sidebar's view of the tasks: one tab, filtered and searched by the back end, and loaded page by page.
// A load of what is already shown leaves the rows in place until its answer replaces them, because the user may be
// far down the list or in the middle of renaming a task.

import { create } from 'zustand';
import type { Conversation, IpcResult, SessionSearchHit, SessionTab } from '#bridge';
import { useChatStore } from '../chat';
import { decodeIds, persisted, STORAGE_KEYS } from '../layout';
import { request } from '../request';
import { toast } from '../toasts';
import { applyPinnedOrder, mergePinOrder, reconcileTaskRows, reuseUnchangedRows } from './rows';

const PAGE_SIZE = 50;
/** The back end answers no more at once. */
const MAX_ROWS_A_REQUEST = 500;
const QUERY_DEBOUNCE_MS = 180;
/** Several tasks that work side by side change the list all the time. */
const REFRESH_INTERVAL_MS = 1000;

interface SessionsView {
  tab: SessionTab;
  query: string;
  /** Undefined is every project, and null the tasks without one. */
  projectId: string | null | undefined;
}

interface SessionsStore extends SessionsView {
  entries: Conversation[];
  hits: SessionSearchHit[];
  /** How many pages are loaded. */
  page: number;
  hasMore: boolean;
  loading: boolean;
  error: string | null;
  /** By task, how many sub-agents finished while another task was open. */
  unreadAgentResults: Record<string, number>;
  pinOrder: string[];

  setTab(tab: SessionTab): void;
  setProject(projectId: SessionsView['projectId']): void;
  setQuery(query: string): void;
  /** Changes any of the three in one step, and loads at once. */
  setView(view: Partial<SessionsView>): void;
  /** Loads the list from its start, as far as it is loaded now. */
  loadFirstPage(): Promise<void>;
  /** The same for changes that the user does not wait for: it runs at most once a second. */
  refresh(): void;
  loadMore(): Promise<void>;

  archive(id: string, archived: boolean): Promise<void>;
  setPinned(id: string, pinned: boolean): Promise<void>;
  /** Answers whether the title was saved. */
  rename(id: string, title: string): Promise<boolean>;
  /** Answers the id of the new task. */
  duplicate(id: string): Promise<string | null>;
  deleteSession(id: string): Promise<void>;
  markUnreadAgentResult(id: string): void;
  clearUnread(id: string): void;
  /** Takes the ids of all listed rows in their new order. */
  reorderPinned(ids: string[]): void;
}

const NOTHING_LOADED = { entries: [], hits: [], page: 0, hasMore: true, error: null };

const storedPinOrder = persisted<string[]>(STORAGE_KEYS.sessionsPinOrder, decodeIds, []);

export const useSessionsStore = create<SessionsStore>((set, get) => {
  /** Only a load of the newest generation may write its answer. */
  let loadSeq = 0;
  let queryTimer: ReturnType<typeof setTimeout> | undefined;
  let refreshPause: ReturnType<typeof setTimeout> | undefined;
  let refreshWanted = false;

  function showRows(rows: Conversation[], rest: Partial<SessionsStore>): void {
    const { tab, pinOrder, entries } = { ...get(), ...rest };
    const listed = reuseUnchangedRows(reconcileTaskRows(rows), entries);
    set({ ...rest, entries: tab === 'pinned' ? applyPinnedOrder(listed, pinOrder) : listed });
  }

  function refreshIfWanted(): void {
    refreshPause = refreshWanted ? setTimeout(refreshIfWanted, REFRESH_INTERVAL_MS) : undefined;
    // Overtaking a load that is under way could keep a slow search from ever ending.
    if (!refreshWanted || get().loading) return;
    refreshWanted = false;
    get().loadFirstPage();
  }

  /** Sends a change of a task, and then loads both lists of tasks again. */
  async function change<Data>(sent: Promise<IpcResult<Data>>, failure: (error: string) => string) {
    const answer = await request(sent);
    if (answer.success) await Promise.all([get().loadFirstPage(), useChatStore.getState().loadConversations()]);
    else toast.error(failure(answer.error));
    return answer;
  }

  return {
    tab: 'recent',
    query: '',
    projectId: undefined,
    ...NOTHING_LOADED,
    loading: false,
    unreadAgentResults: {},
    pinOrder: storedPinOrder.read(),

    setTab(tab) {
      if (tab !== get().tab) get().setView({ tab });
    },

    setProject: (projectId) => get().setView({ projectId }),

    setQuery(query) {
      loadSeq++;
      set({ query, ...NOTHING_LOADED, loading: true });
      clearTimeout(queryTimer);
      queryTimer = setTimeout(get().loadFirstPage, QUERY_DEBOUNCE_MS);
    },

    setView(view) {
      const before = get();
      const { tab, query, projectId } = { ...before, ...view };
      const same = tab === before.tab && query === before.query && projectId === before.projectId;
      if (!same) set({ tab, query, projectId, ...NOTHING_LOADED });
      get().loadFirstPage();
    },

    async loadFirstPage() {
      clearTimeout(queryTimer);
      const generation = ++loadSeq;
      const page = Math.max(get().page, 1);
      set({ loading: true, error: null });
      const [list, search] = await Promise.all([listRows(get(), 0, page * PAGE_SIZE), searchHistory(get())]);
      if (generation !== loadSeq) return;

      const fail = (message: string) =>
        set({ loading: false, hasMore: get().page > 0 && get().hasMore, error: `Error: ${message}` });
      if (!list.success) return fail(list.error || 'Could not load tasks');
      if (!search.success) return fail('Could not search task history');
      showRows(list.data, { hits: search.data, page, hasMore: list.data.length === page * PAGE_SIZE, loading: false });
    },

    refresh() {
      refreshWanted = true;
      if (refreshPause === undefined) refreshIfWanted();
    },

    async loadMore() {
      const { loading, hasMore, page } = get();
      if (loading || !hasMore) return;
      const generation = loadSeq;
      set({ loading: true, error: null });
      const list = await listRows(get(), page * PAGE_SIZE, PAGE_SIZE);
      if (generation !== loadSeq) return;

      if (!list.success) return set({ loading: false, error: `Error: ${list.error || 'Could not load more tasks'}` });
      const rows = [...get().entries, ...list.data];
      showRows(rows, { page: page + 1, hasMore: list.data.length === PAGE_SIZE, loading: false });
    },

    async archive(id, archived) {
      await change(window.api.sessions.archive(id, archived), (error) => `Failed to archive: ${error}`);
    },

    async setPinned(id, pinned) {
      await change(window.api.sessions.setPinned(id, pinned), (error) => `Failed to pin: ${error}`);
    },

    async rename(id, title) {
      const sent = window.api.conversation.updateTitle(id, title);
      return (await change(sent, (error) => `Error: ${error || 'Rename failed'}`)).success;
    },

    async duplicate(id) {
      const answer = await change(window.api.conversation.fork(id), (error) => `Failed to duplicate: ${error}`);
      return answer.success ? answer.data.conversationId : null;
    },

    async deleteSession(id) {
      await useChatStore.getState().deleteConversation(id);
      await get().loadFirstPage();
    },

    markUnreadAgentResult(id) {
      const counts = get().unreadAgentResults;
      set({ unreadAgentResults: { ...counts, [id]: (counts[id] ?? 0) + 1 } });
    },

    clearUnread(id) {
      const { [id]: count, ...others } = get().unreadAgentResults;
      if (count) set({ unreadAgentResults: others });
    },

    reorderPinned(ids) {
      const pinOrder = mergePinOrder(get().pinOrder, ids);
      storedPinOrder.write(pinOrder);
      showRows(get().entries, { pinOrder });
    },
  };
});

async function listRows(view: SessionsView, offset: number, count: number): Promise<IpcResult<Conversation[]>> {
  const filter = { tab: view.tab, query: view.query || undefined, projectId: view.projectId };
  const rows: Conversation[] = [];
  while (rows.length < count) {
    const limit = Math.min(count - rows.length, MAX_ROWS_A_REQUEST);
    const answer = await request(window.api.sessions.list({ ...filter, limit, offset: offset + rows.length }));
    if (!answer.success) return answer;
    rows.push(...answer.data);
    if (answer.data.length < limit) break;
  }
  return { success: true, data: rows };
}

async function searchHistory({ query, tab, projectId }: SessionsView): Promise<IpcResult<SessionSearchHit[]>> {
  if (!query.trim()) return { success: true, data: [] };
  return request(window.api.sessions.search(query.trim(), PAGE_SIZE, { tab, projectId }));
}
