// A page that shows nothing and notes what a turn tells it, in order.

export const events: { name: string; payload: Record<string, unknown> }[] = [];

const { chat, tools } = window.api;
const subscriptions = {
  'turn-started': chat.onTurnStarted,
  phase: chat.onPhase,
  'round-complete': chat.onRoundComplete,
  'tool-call': chat.onToolCall,
  approval: tools.onApprovalRequired,
  'tool-call-result': chat.onToolCallResult,
  'user-message': chat.onUserMessage,
  done: chat.onDone,
  error: chat.onError,
  'turn-settled': chat.onTurnSettled,
};

for (const [name, subscribe] of Object.entries(subscriptions)) {
  subscribe((payload: object) => events.push({ name, payload: { ...payload } }));
}

// What opens the database at the start waits until the page has had its first answer.
void window.api.settings.get();
