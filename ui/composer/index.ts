export { collapsedSummary, formatCallElapsed } from './activity/call-texts';
export { insertAtCaret } from './input/field';
export { ApiKeyModal } from './keys/api-key-modal';
export { ensurePlaintextConsentIfNeeded } from './keys/plaintext-consent';
export { ChatView } from './task-view/chat-view';
