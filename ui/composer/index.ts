export { ChatInput } from './input/chat-input';
