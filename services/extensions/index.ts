export { registerSlashHandlers } from './slash-commands/handlers';
export { initializeSlashCommandLoader, shutdownSlashCommandLoader } from './slash-commands/loader';
