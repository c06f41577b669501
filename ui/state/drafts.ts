// What the user typed and attached, per task. A draft changes here at once and is stored in the background;
// whatever the back end answers, the text stays.

import { create } from 'zustand';
import type { ComposerDraft } from '#bridge';
import { request } from './request';

/** A task's id, or null for the new-task screen. */
export type DraftOwner = string | null;

interface ComposerDraftState extends ComposerDraft {
  /** How many attachment jobs are running. */
  processing: number;
  /** It was read or changed here, so no later read may overwrite it. */
  loaded: boolean;
  error: string | null;
}

interface ComposerStore {
  /** By `composerOwnerKey`. */
  drafts: Record<string, ComposerDraftState>;
  /** Reads the stored draft, once. */
  load(owner: DraftOwner): Promise<void>;
  patch(owner: DraftOwner, part: Partial<ComposerDraft>): void;
  /** Changes the attachments on screen only. They are stored with their next `patch`. */
  show(owner: DraftOwner, attachments: ComposerDraft['attachments']): void;
  /** Waits for the stored draft, and puts the text behind what is there, after an empty line. */
  append(owner: DraftOwner, text: string): Promise<void>;
  /** Counts an attachment job in or out. */
  processing(owner: DraftOwner, active: boolean): void;
  retry(owner: DraftOwner): Promise<void>;
  /** Copies a draft, and clears its source once the copy is stored. */
  move(from: DraftOwner, to: DraftOwner): Promise<void>;
  forget(owner: DraftOwner): void;
}

export const EMPTY_COMPOSER_DRAFT: ComposerDraftState = {
  text: '',
  attachments: [],
  processing: 0,
  loaded: false,
  error: null,
};

const NEW_TASK_KEY = '__new__';

export const composerOwnerKey = (owner: DraftOwner): string => owner ?? NEW_TASK_KEY;

const loads = new Map<DraftOwner, Promise<void>>();
/** The last write queued for each owner. */
const writes = new Map<DraftOwner, Promise<void>>();
/** What that write will store, until it has its turn. */
const unsent = new Map<DraftOwner, Partial<ComposerDraft>>();

export const useComposerStore = create<ComposerStore>((set, get) => ({
  drafts: {},

  async load(owner) {
    if (draftOf(owner).loaded) return;
    const running = loads.get(owner) ?? read(owner).finally(() => loads.delete(owner));
    loads.set(owner, running);
    await running;
  },

  patch(owner, part) {
    change(owner, { ...part, loaded: true });
    void save(owner, part);
  },

  show: (owner, attachments) => change(owner, { attachments }),

  async append(owner, text) {
    await get().load(owner);
    const joined = { text: joinParagraphs(draftOf(owner).text, text) };
    // Saving would overwrite a stored draft that could not be read. The text waits here for the next read.
    if (draftOf(owner).loaded) get().patch(owner, joined);
    else change(owner, joined);
  },

  processing(owner, active) {
    change(owner, { processing: Math.max(0, draftOf(owner).processing + (active ? 1 : -1)) });
  },

  async retry(owner) {
    const { loaded, text, attachments } = draftOf(owner);
    if (!loaded) return get().load(owner);
    change(owner, { error: null });
    await save(owner, { text, attachments });
  },

  async move(from, to) {
    const moved = get().drafts[composerOwnerKey(from)];
    if (!moved || from === to) return;
    get().patch(to, { text: moved.text, attachments: moved.attachments });
    await writes.get(to);
    const { text, attachments } = draftOf(from);
    const untouched = text === moved.text && attachments === moved.attachments;
    if (untouched && !draftOf(to).error) get().patch(from, { text: '', attachments: [] });
  },

  forget(owner) {
    const { [composerOwnerKey(owner)]: _forgotten, ...drafts } = get().drafts;
    set({ drafts });
  },
}));

/** The owner's draft as it stands. As a selector: `useComposerStore((state) => draftOf(owner, state).text)`. */
export function draftOf(owner: DraftOwner, { drafts } = useComposerStore.getState()): ComposerDraftState {
  return drafts[composerOwnerKey(owner)] ?? EMPTY_COMPOSER_DRAFT;
}

/** Everyone who has a draft in this window. */
export function draftOwners(): DraftOwner[] {
  return Object.keys(useComposerStore.getState().drafts).map((key) => (key === NEW_TASK_KEY ? null : key));
}

/** Both texts with an empty line between them, or the one that is not empty. */
export function joinParagraphs(first: string, second: string): string {
  return first && second ? `${first.replace(/\n{1,2}$/, '')}\n\n${second}` : first || second;
}

function change(owner: DraftOwner, fields: Partial<ComposerDraftState>): void {
  useComposerStore.setState(({ drafts }) => ({
    drafts: { ...drafts, [composerOwnerKey(owner)]: { ...draftOf(owner), ...fields } },
  }));
}

async function read(owner: DraftOwner): Promise<void> {
  const before = draftOf(owner);
  await writes.get(owner);
  const answer = await request(window.api.conversation.getDraft(owner));
  const now = draftOf(owner);
  if (!answer.success) {
    if (now.loaded) return;
    const reason = answer.error || 'Draft could not be loaded.';
    return change(owner, { error: `Could not load this task's draft: Error: ${reason}` });
  }
  // What was changed meanwhile stays. The other half is still stored, and the next change would overwrite it unseen.
  const typed = now.loaded && now.text !== before.text;
  const text = typed ? now.text : joinParagraphs(answer.data.text, now.text);
  const attachments = now.attachments === before.attachments ? answer.data.attachments : now.attachments;
  change(owner, { text, attachments, loaded: true, error: now.error === before.error ? null : now.error });
  if (!typed && now.text) void save(owner, { text });
}

/** For a window that closes, and cannot wait for the answers to its earlier writes. */
export function flushDrafts(): void {
  for (const [owner, part] of unsent) void request(window.api.conversation.setDraft(owner, part));
}

/** One owner's writes reach the back end one at a time. All that changes meanwhile goes together in the next. */
async function save(owner: DraftOwner, part: Partial<ComposerDraft>): Promise<void> {
  const waiting = unsent.get(owner);
  const next = Object.assign(waiting ?? {}, part);
  if (waiting) return writes.get(owner);
  unsent.set(owner, next);
  const write: Promise<void> = Promise.resolve(writes.get(owner)).then(async () => {
    unsent.delete(owner);
    const answer = await request(window.api.conversation.setDraft(owner, next));
    if (writes.get(owner) === write) writes.delete(owner);
    if (answer.success) return;
    const reason = answer.error || 'Draft could not be saved.';
    change(owner, { error: `Draft is retained here but could not be saved: Error: ${reason}` });
  });
  writes.set(owner, write);
  return write;
}
