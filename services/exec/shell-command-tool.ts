/*
 * Defines the tool through which the model runs one shell command and reads back the outcome as
 * text. A call passes the model's arguments to executeShellCommand, hands the raw result to
 * applySnip, and formats the perhaps shorter result with formatShellResultForModel. DESCRIPTION
 * and PROPERTIES are what the model is told, so a change of behaviour has to be carried into them.
 * The handler keeps no state of its own; the conversation id goes to both the execution and the
 * filtering.
 */
import { nativeTool } from '#services/base';
import { readSetting } from '#services/settings';
import { executeShellCommand, hasSucceeded, SHELL_DEFAULT_TIMEOUT_MS, SHELL_MAX_TIMEOUT_MS } from './one-shot';
import { formatShellResultForModel, type ShellCommandArgs } from './shell-result';
import { applySnip } from './snip/apply';

/**
 * In this template literal $( and $? stay as they are, while a backtick would end the text and a
 * dollar sign before an opening brace would start a substitution. The timeouts and the amount of
 * kept output are written out by hand, so they must be changed together with the constants for
 * those limits.
 */
const DESCRIPTION = `Run a one-shot shell command inside the Oskavel workspace.

PLATFORM SHELL: On Windows the command runs in PowerShell; shell "bash" selects Git Bash or WSL. Elsewhere it runs in $SHELL, or /bin/bash; shell "powershell" selects pwsh.

SANDBOXING (automatic, per-platform): macOS uses a sandbox-exec profile and Linux uses bubblewrap; both let the command write only to the workspace and the temp directory. On Linux the home directory is hidden, except for the toolchains on PATH. Windows has no sandbox, and the result says so.

PERSISTENT CWD: A command that begins with cd or Set-Location and succeeds moves this conversation's next calls to that directory. A directory outside the workspace is refused and does not move it.

BACKGROUND PROCESSES: This tool is one-shot: it waits for the command to end. Watch long-running processes with shell_list, shell_monitor, shell_output and shell_stop.

POWERSHELL 5.1 QUIRKS (Windows default shell): There is no && or ||; write "A; if ($?) { B }". There are no ternary (?:) or null-handling (??, ?.) operators. Files are written as UTF-16 unless you pass -Encoding utf8. Do not use 2>&1 on native programs; standard error is captured anyway.

NEVER USE INTERACTIVE COMMANDS: The shell is non-interactive, so prompts and editors hang (Read-Host, git rebase -i). Destructive cmdlets need -Confirm:$false.

PREFER DEDICATED TOOLS when one fits: the tools for file search and content search, for viewing images and terminal output, apply_patch for edits, and the gh command-line tool for GitHub work.

HEREDOC PATTERN (multi-line strings to native exes): In PowerShell use a single-quoted here-string, its closing mark at column 0:
git commit -m @'
First line
Second line
'@
In bash use a quoted heredoc inside command substitution:
git commit -m "$(cat <<'EOF'
First line
Second line
EOF
)"

DEFAULTS: The timeout is 120 s; timeout_ms raises it up to 600 s. 30 KB of output are kept per stream. Only the beginning of longer output is kept, so end a long run such as a test suite with | tail (after set -o pipefail, which keeps its exit code). The cwd defaults to the session cwd, else the workspace root.

SANDBOX BYPASS: dangerously_disable_sandbox skips the sandbox wrapper for one call. The approval dialog asks every time, and the result reports "Sandbox: bypassed". Use it only when the sandbox blocks legitimate work.`;

/**
 * The keys must agree with the fields of ShellCommandArgs. Here the timeouts are filled in from
 * the constants and follow them by themselves.
 */
const PROPERTIES = {
  command: { type: 'string', description: 'The command line to execute. Passed verbatim to the platform shell.' },
  cwd: {
    type: 'string',
    description: 'Optional working directory inside the workspace; a relative one is resolved against its root.',
  },
  timeout_ms: {
    type: 'number',
    description: `Optional timeout in milliseconds. Default ${SHELL_DEFAULT_TIMEOUT_MS}, ceiling ${SHELL_MAX_TIMEOUT_MS}.`,
  },
  env: {
    type: 'object',
    additionalProperties: { type: 'string' },
    description: 'Optional environment variables, laid over the inherited ones.',
  },
  shell: {
    type: 'string',
    enum: ['auto', 'bash', 'powershell'],
    description: 'Optional shell flavour. Default "auto", the platform shell.',
  },
  dangerously_disable_sandbox: {
    type: 'boolean',
    description:
      'Run this one call without the sandbox. Any stored "always allow" policy is bypassed and the dialog asks again.',
  },
  bypass_snip: {
    type: 'boolean',
    description: 'Skip the output filter for this call: the raw output reaches the model even when a filter matches.',
  },
};

/**
 * Only the command is required, and a key outside PROPERTIES does not fit the schema.
 */
export const shellCommandTool = nativeTool<ShellCommandArgs>(
  {
    name: 'shell_command',
    title: 'Shell command',
    description: DESCRIPTION,
    inputSchema: { type: 'object', properties: PROPERTIES, required: ['command'], additionalProperties: false },
    risks: ['write', 'network'],
    requiresApproval: true,
  },
  async (args, { workspacePath, conversationId, signal }) => {
    // An empty workspacePath falls back to the process directory too, because the operator is ||
    // and not ??.
    const raw = await executeShellCommand(args, workspacePath || process.cwd(), conversationId, signal);
    // The filter is chosen by the command that the result carries, and only a literal true skips
    // it.
    const { result } = applySnip(raw.command, raw, {
      snipEnabled: readSetting('snipEnabled'),
      bypassThisCall: args.bypass_snip === true,
      conversationId,
    });
    // The text comes from the filtered result but the status from the raw one, so a filter cannot
    // turn a failed command into a done one.
    return { result: formatShellResultForModel(result), status: hasSucceeded(raw) ? 'done' : 'error' };
  },
);
