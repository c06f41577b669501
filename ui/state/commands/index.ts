export { pickAndAttachFiles } from './actions';
export { type AppCommand, shortcutHint } from './command';
export { executeCommand } from './execute';
export * from './registry';
export * from './settings-index';
