import type { BackgroundShell, Fields } from '#bridge';
import { errorMessage, nativeTool } from '#services/base';
import { listMonitors, readMonitor, startMonitor } from './monitors';
import { getBackgroundShell, killBackgroundShell, listBackgroundShells } from './shells';
import { formatCapturedOutput, formatMonitorHandle, formatNewLines, summarizeBgShell, summarizeMonitor } from './texts';

const ID_REQUIRED = '"processId" is required and must be a non-empty string';
const READS_ONLY = { risks: [], requiresApproval: false, parallelizable: true, mutates: false };

export const shellMonitorTool = nativeTool<Fields>(
  {
    name: 'shell_monitor',
    title: 'Shell: monitor background process',
    description:
      'Start a line-by-line monitor on a running background shell. It can stop itself when a pattern matches a ' +
      'stdout or stderr line. It will pair with shell_command once that grows a run_in_background flag; meanwhile ' +
      'it watches background shells started elsewhere. Returns the monitor handle (id, status, line count, bytes ' +
      'captured, matched line, timestamps).',
    inputSchema: processIdAnd({
      untilPattern: {
        type: 'string',
        description:
          'A regular-expression source. When a buffered line matches, the monitor stops itself and emits ' +
          '"monitor:matched". Omit it to follow the shell until it exits.',
      },
    }),
    ...READS_ONLY,
  },
  ({ processId, untilPattern }) =>
    answerAbout('shell_monitor', processId, (shell) => {
      if (untilPattern !== undefined && typeof untilPattern !== 'string') {
        throw new Error('"untilPattern" must be a string (regex source) when provided.');
      }
      return formatMonitorHandle(startMonitor({ processId: shell.id, untilPattern }));
    }),
);

export const shellListTool = nativeTool(
  {
    name: 'shell_list',
    title: 'Shell: list background processes',
    description:
      'List every background shell (running or recently exited) plus every active monitor. Call it before ' +
      'shell_monitor, shell_stop or shell_output to discover process ids. ' +
      'Pairs with shell_command once it grows a run_in_background flag.',
    inputSchema: { type: 'object', properties: {}, additionalProperties: false },
    ...READS_ONLY,
  },
  () => {
    const shells = listBackgroundShells().map(summarizeBgShell);
    const monitors = listMonitors().map(summarizeMonitor);
    if (shells.length + monitors.length === 0) return 'shell_list: no background shells or monitors active.';
    return JSON.stringify({ shells, monitors }, null, 2);
  },
);

export const shellStopTool = nativeTool<Fields>(
  {
    name: 'shell_stop',
    title: 'Shell: stop background process',
    description:
      'Stop a running background shell, with SIGTERM by default and SIGKILL on request. Returns a JSON envelope ' +
      'with stopped, processId and signal, so that you can branch on it.',
    inputSchema: processIdAnd({
      signal: { type: 'string', enum: ['SIGTERM', 'SIGKILL'], description: 'The signal to send. Default SIGTERM.' },
    }),
    risks: ['write'],
    requiresApproval: true,
  },
  ({ processId = null, signal }) => JSON.stringify(stopShell(processId, signal === 'SIGKILL' ? signal : 'SIGTERM')),
);

export const shellOutputTool = nativeTool<Fields>(
  {
    name: 'shell_output',
    title: 'Shell: read background output',
    description:
      'Read the captured stdout and stderr of a background shell. With "since" and a monitor on the same process ' +
      'it returns only the lines after that sequence cursor (an incremental tail); otherwise the whole bounded ' +
      'buffer, capped at 30 KB per stream.',
    inputSchema: processIdAnd({
      since: { type: 'number', description: 'The cursor of an earlier read; 0 for all lines of the monitor.' },
    }),
    ...READS_ONLY,
  },
  ({ processId, since }) =>
    answerAbout('shell_output', processId, (shell) => {
      const latest = listMonitors().findLast((monitor) => monitor.processId === shell.id);
      if (typeof since !== 'number' || !latest) return formatCapturedOutput(shell);
      return formatNewLines(shell, readMonitor(latest.id, since), since);
    }),
);

function processIdAnd(properties: Fields): Fields {
  const processId = {
    type: 'string',
    description: 'The background shell id returned by shell_list or by the background-shell launcher.',
  };
  return {
    type: 'object',
    properties: { processId, ...properties },
    required: ['processId'],
    additionalProperties: false,
  };
}

/** Every refusal is a text that begins with the tool's name. */
function answerAbout(tool: string, processId: unknown, answer: (shell: BackgroundShell) => string): string {
  if (!isId(processId)) return `${tool}: ${ID_REQUIRED}.`;
  const shell = getBackgroundShell(processId);
  if (!shell) return `${tool}: ${noSuchShell(processId)}. Call shell_list to see active ids.`;
  try {
    return answer(shell);
  } catch (error) {
    return `${tool}: ${errorMessage(error)}`;
  }
}

function stopShell(processId: unknown, signal: NodeJS.Signals): Fields {
  const refused = { stopped: false, processId };
  if (!isId(processId)) return { ...refused, error: ID_REQUIRED };
  const status = getBackgroundShell(processId)?.status;
  if (!status) return { ...refused, error: noSuchShell(processId) };
  if (status !== 'running') return { ...refused, status, error: `shell is already ${status}; nothing to stop` };
  return { stopped: killBackgroundShell(processId, signal), processId, signal };
}

function isId(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '';
}

function noSuchShell(processId: string): string {
  return `no background shell with processId "${processId}"`;
}
