import type { Off } from '#bridge';
import { useChatStore } from '#ui/state';

const RECENT_TASKS = 200;

/**
 * Fetches, one after the other, the turn states that the chat store lacks for the most recent tasks, and goes on when
 * more tasks appear. A state that is known is never fetched again, because events keep it current.
 */
export function loadRecentOutcomes(): Off {
  let stopped = false;
  let walking = false;

  function nextTask() {
    const { conversations, turnControlByConversation: known } = useChatStore.getState();
    return conversations.slice(0, RECENT_TASKS).find(({ id }) => !known[id]);
  }

  async function walk(): Promise<void> {
    if (walking) return;
    walking = true;
    for (let task = nextTask(); task && !stopped; task = nextTask()) {
      await useChatStore.getState().hydrateTurnControl(task.id);
    }
    walking = false;
  }

  void walk();
  const unsubscribe = useChatStore.subscribe((now, before) => {
    if (now.conversations !== before.conversations) void walk();
  });
  return () => {
    stopped = true;
    unsubscribe();
  };
}
