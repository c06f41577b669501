// What the page knows of each event: a help text, a body to start from, and two contexts to try a body on.

import type { HookContext, HookEvent } from '#bridge';

/**
 * Runs from launch to the end of a run. A new `HookEvent` must be added here by hand: the records
 * below fail to compile without it, but this array does not.
 */
export const EVENT_OPTIONS: HookEvent[] = ['sessionStart', 'promptSubmit', 'preToolUse', 'postToolUse', 'agentStop'];

/**
 * The names in backticks are those a hook body can read, so they have to stay in step with the
 * starter bodies and the sample contexts.
 */
export const EVENT_DESCRIPTIONS: Record<HookEvent, string> = {
  sessionStart: 'Fires once when the app launches.',
  promptSubmit: 'Fires when a user prompt is submitted. Sandbox: `promptBody`, `conversationId`.',
  preToolUse:
    'Fires before any tool runs. Sandbox: `toolName`, `args`, `conversationId`. Throw any value to BLOCK the call - the thrown message reaches the model as the tool result.',
  postToolUse:
    'Fires after a tool returns. Sandbox: `toolName`, `args`, `result`, `conversationId`. Throws are logged but cannot unblock the call.',
  agentStop: 'Fires when a model finishes streaming. Sandbox: `conversationId`.',
};

/**
 * These are texts for the editor, not code that runs here. `String.raw` keeps the backslash in the
 * `preToolUse` body: in a plain template `\s` would turn into `s`, and the pattern would look for
 * "rms" instead of "rm" and a space. The `?.` and `??` keep a missing value from throwing, which
 * matters most in `preToolUse`, where a throw blocks the call.
 */
export const STARTER_TEMPLATE: Record<HookEvent, string> = {
  sessionStart: `// Oskavel just started.
log('session started at', new Date().toISOString());
`,
  promptSubmit: `// Log the start of each prompt.
log('prompt:', promptBody?.slice(0, 80));
`,
  preToolUse: String.raw`// Block "rm -rf" in shell commands.
const command = String(args?.command ?? '');
if (toolName === 'shell_command' && /rm\s+-rf/.test(command)) {
  throw 'rm -rf blocked by hook';
}
`,
  postToolUse: `// Log each tool with the start of its result.
log(toolName, '->', (result ?? '').slice(0, 120));
`,
  agentStop: `// Log each finished run.
log('run finished for', conversationId);
`,
};

/**
 * A context carries only fields that suit its event, so `sessionStart` has just a folder and
 * `agentStop` just a conversation.
 */
interface HookSample {
  id: string;
  label: string;
  context: HookContext;
}

/**
 * The doubled backslash is an escape; the value holds a single one.
 */
const WORKSPACE = 'C:\\workspace';
const PRODUCTION = 'C:\\workspace\\production-app';
/**
 * Named like the context field so that the samples can use the shorthand. Only the 'review' sample
 * sets another id.
 */
const conversationId = 'sample-conv';

/**
 * The pair type demands exactly two samples for each event. For `preToolUse` they show both
 * outcomes of the starter body: 'rm -rf node_modules' in `shell_command` matches the pattern and
 * throws, while `read_file` fails the name test and passes. The `postToolUse` starter logs the
 * first sample as "shell_command -> 42 tests passed", since the result is shorter than its limit
 * of 120 characters.
 */
export const SAMPLE_PAYLOADS: Record<HookEvent, [HookSample, HookSample]> = {
  sessionStart: [
    { id: 'workspace', label: 'Workspace launch', context: { cwd: WORKSPACE } },
    { id: 'project', label: 'Project launch', context: { cwd: PRODUCTION } },
  ],
  promptSubmit: [
    {
      id: 'refactor',
      label: 'Refactor prompt',
      context: { conversationId, promptBody: 'Refactor the authentication module.', cwd: WORKSPACE },
    },
    {
      id: 'prod',
      label: 'Production request',
      context: { conversationId, promptBody: 'Deploy the production hotfix.', cwd: PRODUCTION },
    },
  ],
  preToolUse: [
    {
      id: 'risky-shell',
      label: 'Risky shell',
      context: { conversationId, toolName: 'shell_command', args: { command: 'rm -rf node_modules' }, cwd: PRODUCTION },
    },
    {
      id: 'read-file',
      label: 'Read file',
      context: { conversationId, toolName: 'read_file', args: { path: 'src/index.ts' }, cwd: WORKSPACE },
    },
  ],
  postToolUse: [
    {
      id: 'shell-result',
      label: 'Shell result',
      context: {
        conversationId,
        toolName: 'shell_command',
        args: { command: 'npm test' },
        result: '42 tests passed',
        cwd: WORKSPACE,
      },
    },
    {
      id: 'write-result',
      label: 'File write',
      context: {
        conversationId,
        toolName: 'apply_patch',
        args: { path: 'src/index.ts' },
        result: 'updated 1 file',
        cwd: WORKSPACE,
      },
    },
  ],
  agentStop: [
    { id: 'complete', label: 'Completed run', context: { conversationId } },
    { id: 'review', label: 'Review run', context: { conversationId: 'review-conv' } },
  ],
};
