export { collapsedSummary, formatCallElapsed } from './activity/call-texts';
export { ChatInput } from './input/chat-input';
