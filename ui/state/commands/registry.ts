// Everything that a menu, the command menu or a shortcut can run.

import type { WorkflowLibraryEntry } from '#bridge';
import { useChatStore } from '../chat';
import { type CustomizeColumn, type RightPanelToolId, TOOL_IDS, TOOL_LABELS, useUiStore } from '../layout';
import { toast } from '../toasts';
import { useWorkflowsStore } from '../workflows';
import { openHomePage, openInEditor, openIssuePage, pickAndAttachFiles, startNewTask } from './actions';
import { type AppCommand, commandForPress, type ShortcutPress, validateCommands } from './command';
import { SETTINGS_LEAVES } from './settings-index';

/**
 * The getter, not a snapshot: each `ui()` reads the store at the moment the command runs.
 */
const ui = useUiStore.getState;

/**
 * A tool without an entry gets `shortcuts: undefined`, which validation and matching both take as
 * none. The order within a list matters, as `shortcutHint` shows the first: the terminal's hint is
 * "Ctrl+`", though Mod+J works too.
 */
const TOOL_SHORTCUTS: Partial<Record<RightPanelToolId, string[]>> = {
  browser: ['Mod+T'],
  review: ['Mod+Shift+G'],
  terminal: ['Mod+`', 'Mod+J'],
  environment: ['Mod+Shift+E'],
  sources: ['Mod+Shift+S'],
};

/** A menu opens the tool. Its shortcut also closes it. */
export const TOOL_COMMANDS: readonly AppCommand[] = TOOL_IDS.map((tool) => ({
  id: `tool.${tool}`,
  label: TOOL_LABELS[tool],
  kind: 'tool',
  shortcuts: TOOL_SHORTCUTS[tool],
  // Setting the tool that is already active leaves it open, so choosing it twice in a menu does
  // not close it.
  run: () => ui().setActiveTool(tool),
  onShortcut: () => ui().toggleTool(tool),
}));

const SETTINGS_COMMANDS: AppCommand[] = SETTINGS_LEAVES.map(({ id, label, aliases }) => ({
  id: `settings.${id}`,
  label,
  aliases,
  kind: 'settings',
  run: () => ui().openSettings(id),
}));

/**
 * This list is built while the module loads, and calls `command` and `customizeCommand` from
 * further down. That works because function declarations are hoisted; as `const` arrows they would
 * throw here.
 */
export const APP_COMMANDS: readonly AppCommand[] = [
  command('task.new', 'New task', startNewTask, { aliases: ['New chat', 'New conversation'], shortcuts: ['Mod+N'] }),
  command('task.search', 'Search tasks', () => ui().requestSearchFocus(), {
    aliases: ['Sessions', 'Search conversations', 'Archived tasks'],
  }),
  command('app.commands', 'Commands', () => ui().openWorkflowPalette(), {
    aliases: ['Workflow commands', 'Command palette'],
    shortcuts: ['Mod+K', 'Mod+Shift+P'],
  }),
  command('files.find', 'Find workspace files', () => ui().openQuickOpen(), {
    aliases: ['Quick open'],
    shortcuts: ['Mod+P'],
  }),
  command('files.attach', 'Attach files', pickAndAttachFiles, {
    aliases: ['Photos', 'Add file'],
    shortcuts: ['Mod+U'],
  }),
  command('files.editor', 'Open in VS Code', openInEditor),
  command('app.sidebar', 'Toggle sidebar', () => ui().toggleSidebar(), { shortcuts: ['Mod+B'] }),
  command('app.settings', 'Settings', () => ui().openSettings(), { shortcuts: ['Mod+,'] }),
  command('app.model', 'Switch model', () => ui().requestModelMenu(), { shortcuts: ['Mod+Shift+M'] }),
  command('app.memory', 'Memory', () => ui().openMemory(), { shortcuts: ['Mod+Alt+M'] }),
  command('app.worktrees', 'Manage task worktrees', () => ui().openWorktreeModal(), {
    aliases: ['Branches', 'Worktree manager'],
    // Evaluated on each call, so it follows the current selection. `executeCommand` shows the text
    // as a toast and does not call `run`.
    unavailable: () => (useChatStore.getState().activeConversationId ? null : 'Select a task first'),
  }),
  command('app.github', 'View Oskavel on GitHub', openHomePage),
  command('app.issue', 'Report an issue', openIssuePage),
  ...TOOL_COMMANDS,
  ...SETTINGS_COMMANDS,
  customizeCommand('skills', 'Skills', 'skills'),
  customizeCommand('connectors', 'Connectors', 'MCP'),
  customizeCommand('plugins', 'Plugins', 'plugins'),
];

// Runs on import, so a repeated id or shortcut stops this module from loading. Shortcuts are
// compared in normalized form: "Ctrl+K" added elsewhere would clash with "Mod+K".
validateCommands(APP_COMMANDS);

/**
 * Finds only the fixed commands. Those from `workflowCommands` are not in the list, so their ids
 * throw here.
 */
export function commandById(id: string): AppCommand {
  const found = APP_COMMANDS.find((candidate) => candidate.id === id);
  if (!found) throw new Error(`Unknown command: ${id}`);
  return found;
}

/**
 * The platform decides how a press with Alt is read: on 'darwin' the key's place counts instead of
 * the character it types.
 */
export function shortcutCommand(press: ShortcutPress): AppCommand | undefined {
  return commandForPress(APP_COMMANDS, press, window.api.app.platform);
}

/**
 * Builds new commands on each call, which `validateCommands` has not checked. The encoded origin
 * and name form the id, so 'My audit' from 'user' gives `workflow.user.My%20audit`. Two entries
 * with the same origin and name would share an id, and `executeCommand` would then treat them as
 * one running command.
 */
export function workflowCommands(library: readonly WorkflowLibraryEntry[]): AppCommand[] {
  return library.map(({ name, description, origin }) => ({
    id: `workflow.${encodeURIComponent(origin)}.${encodeURIComponent(name)}`,
    label: name,
    aliases: [description, origin],
    kind: 'workflow',
    async run() {
      // Ends once there is a run id, which means started, not finished. The same workflow can
      // therefore be started again while an earlier run goes on.
      const runId = await useWorkflowsStore.getState().runWorkflow(name);
      // The store is read again after the wait, because a state taken before it would not hold the
      // error of this attempt. Throwing lets `executeCommand` show the toast and answer false.
      if (!runId) throw new Error(useWorkflowsStore.getState().libraryError || 'Workflow did not start');
      toast.success(`Started ${name}`);
    },
  }));
}

/**
 * `more` is spread last, so a field in it replaces the ones before it, `kind` included.
 */
function command(id: string, label: string, run: AppCommand['run'], more?: Partial<AppCommand>): AppCommand {
  return { id, label, kind: 'command', run, ...more };
}

/**
 * All of these share the alias 'Customize', so that word can lead to each column, while `alias`
 * adds one of its own, such as 'MCP' for the connectors.
 */
function customizeCommand(column: CustomizeColumn, label: string, alias: string): AppCommand {
  return command(`customize.${column}`, label, () => ui().openCustomize(column), { aliases: ['Customize', alias] });
}
