// The one side thread of the window. Its turns go on while another tab is shown, so all of its state lives here and
// the panel only draws it.

import { create } from 'zustand';
import { asString, errorMessage, type Message, type Off, USER_INTERRUPT } from '#bridge';
import {
  type ChatStore,
  joinParagraphs,
  persisted,
  request,
  roundOf,
  type SideChatSeed,
  STORAGE_KEYS,
  useChatStore,
  useComposerStore,
  useModelStore,
  useUiStore,
  wasStored,
} from '#ui/state';

interface Thread {
  /** Null until the first thread has been found or made. */
  id: string | null;
  input: string;
  messages: Message[];
  /** What the running round of the reply has brought so far. */
  streamText: string;
  error: string | null;
  /** A send has not been answered yet. Its turn may not have started. */
  sending: boolean;
  /** Another thread is being made to take this one's place. */
  connecting: boolean;
}

const FALLBACK_MODEL = 'deepseek-v4-flash';

const EMPTY: Thread = {
  id: null,
  input: '',
  messages: [],
  streamText: '',
  error: null,
  sending: false,
  connecting: false,
};

export const useSideChatStore = create(() => EMPTY);
const { getState: get, setState: set } = useSideChatStore;

const storedId = persisted<string | null>(STORAGE_KEYS.sideChatId, asString, null);

/** Of overlapping attempts to connect only the last counts. */
let attempts = 0;
let stopFollowing: Off | undefined;

/** Shows the thread of a waiting seed, or else the stored one, or else a new one. */
export async function startSideChat(): Promise<void> {
  const seed = useUiStore.getState().consumeSideChatSeed();
  if (seed) return connect(() => forkThread(seed));
  if (get().connecting) return;
  const { id } = get();
  if (!id) return connect(storedOrNewThread);
  // The thread stands in the task list too, where it may have been changed or deleted.
  if (await exists(id)) await readMessages(id);
  else if (get().id === id && !get().connecting) await startNewThread();
}

/** A reply that is running in the former thread goes on. */
export const startNewThread = () => connect(createThread);

export async function sendSideMessage(): Promise<void> {
  const { id, input: content, messages, sending, connecting } = get();
  if (!id || !content.trim() || sending || connecting || hasTurn(useChatStore.getState(), id)) return;
  const model = useModelStore.getState().activeModel;
  const message: Message = {
    id: crypto.randomUUID(),
    conversationId: id,
    role: 'user',
    content,
    timestamp: Date.now(),
  };
  set({ input: '', error: null, messages: [...messages, message], streamText: '', sending: true });

  const answer = await request(window.api.chat.send({ conversationId: id, model, content, activeSkillIds: [] }));
  if (!answer.success) {
    showError(id, answer.error || 'send failed');
    if (!(await wasStored(message))) {
      update(id, { messages: get().messages.filter((shown) => shown !== message) });
      await keepUnsent(id, content);
    }
  }
  update(id, { sending: false });
  await readMessages(id);
}

export function hasTurn({ turnControlByConversation }: ChatStore, id: string | null): boolean {
  return id !== null && Boolean(turnControlByConversation[id]?.activeTurn);
}

/** `find` answers the id of the thread to show, or throws why there is none. */
async function connect(find: () => Promise<string>): Promise<void> {
  const attempt = ++attempts;
  set({ connecting: true });
  try {
    const id = await find();
    const { hydrateTurnControl, loadConversations } = useChatStore.getState();
    await Promise.all([hydrateTurnControl(id), loadConversations()]);
    if (attempt === attempts) await show(id);
  } catch (error) {
    if (attempt === attempts) set({ error: errorMessage(error) });
  }
  if (attempt === attempts) set({ connecting: false });
}

async function forkThread(seed: SideChatSeed): Promise<string> {
  const answer = await request(
    window.api.conversation.fork({
      ...seed,
      includeRagAttachments: true,
      workspaceMode: 'current',
      titleOverride: 'Side chat seed',
    }),
  );
  if (!answer.success) throw new Error(answer.error || 'Failed to seed side conversation');
  return answer.data.conversationId;
}

async function storedOrNewThread(): Promise<string> {
  const id = storedId.read();
  return id && (await exists(id)) ? id : createThread();
}

async function createThread(): Promise<string> {
  const answer = await request(window.api.conversation.create(useModelStore.getState().activeModel || FALLBACK_MODEL));
  if (!answer.success) throw new Error(answer.error || 'Failed to create side conversation');
  await request(window.api.conversation.updateTitle(answer.data.id, 'Side chat'));
  return answer.data.id;
}

async function exists(id: string): Promise<boolean> {
  return (await request(window.api.conversation.get(id))).success;
}

async function show(id: string): Promise<void> {
  const former = get();
  storedId.write(id);
  set({ ...EMPTY, id, streamText: roundOf(id).streamingContent, connecting: true });
  stopFollowing?.();
  stopFollowing = follow(id);
  if (former.id && former.input.trim()) void keepUnsent(former.id, former.input);
  await readMessages(id);
}

/** The chat store has had each event before this, and collects the text of every task's round. */
function follow(id: string): Off {
  const showRound = () => update(id, { streamText: roundOf(id).streamingContent });
  function add({ message }: { message: Message }): void {
    const others = get().messages.filter((shown) => shown.id !== message.id);
    update(id, { messages: [...others, message].filter(isShown) });
    showRound();
  }
  const offEvents = window.api.chat.subscribe(id, {
    onChunk: () => requestAnimationFrame(showRound),
    onRoundComplete: add,
    onDone: add,
    onError: ({ error }) => showError(id, error),
  });
  // A turn may also be started from the task list, and no event tells its prompt.
  const offTurns = useChatStore.subscribe((now, before) => {
    if (hasTurn(now, id) === hasTurn(before, id)) return;
    showRound();
    void readMessages(id);
  });
  return () => {
    offEvents();
    offTurns();
  };
}

async function readMessages(id: string): Promise<void> {
  const answer = await request(window.api.conversation.getMessages(id));
  // A prompt that waits for its turn is not stored yet, and would vanish until then.
  const promptWaits = get().sending && !hasTurn(useChatStore.getState(), id);
  if (answer.success && !promptWaits) update(id, { messages: answer.data.filter(isShown) });
}

/** A round of nothing but tool calls is stored as a blank message. */
function isShown({ role, content }: Message): boolean {
  return (role === 'user' || role === 'assistant') && content.trim() !== '';
}

/** The text of a thread that the panel has left waits in the composer of that task. */
async function keepUnsent(id: string, text: string): Promise<void> {
  if (get().id !== id && (await exists(id))) await useComposerStore.getState().append(id, text);
  else set({ input: joinParagraphs(text, get().input) });
}

function showError(id: string, error: string): void {
  if (error !== USER_INTERRUPT) update(id, { error });
}

/** What comes late for a former thread is dropped. */
function update(id: string, fields: Partial<Thread>): void {
  if (get().id === id) set(fields);
}
