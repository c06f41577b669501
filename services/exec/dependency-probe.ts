import { execFile } from 'node:child_process';
import { basename } from 'node:path';
import { promisify } from 'node:util';
import { nativeTool } from '#services/base';
import { findOnPath } from './sandbox/find-on-path';

const PYTHON_CANDIDATES =
  process.platform === 'win32' ? ['python.exe', 'python3.exe', 'py.exe'] : ['python3', 'python'];
const PROBE_TIMEOUT_MS = 2000;
const NO_HELPERS = 'no bundled helpers yet (presentations/docs/sheets scripts not packaged in this build)';
const NO_PYTHON = 'python not found on PATH; Python-based helpers unavailable';

interface Runtime {
  path: string;
  version: string;
}

export const loadWorkspaceDependenciesTool = nativeTool(
  {
    name: 'load_workspace_dependencies',
    title: 'Load workspace dependencies',
    description:
      "Report the runtime dependencies available to Oskavel: the embedded runtime's version and path, an optional " +
      'Python interpreter probed from PATH, and a list of helper script paths. Returns a JSON-encoded summary.',
    inputSchema: { type: 'object', properties: {}, additionalProperties: false },
    risks: ['read'],
    requiresApproval: false,
    parallelizable: true,
  },
  executeLoadWorkspaceDependencies,
);

async function executeLoadWorkspaceDependencies(): Promise<string> {
  const python = await probePython();
  const notes = python ? [NO_HELPERS] : [NO_HELPERS, NO_PYTHON];
  return JSON.stringify({ node: probeNode(), python, helpers: [], notes }, null, 2);
}

function probeNode(): Runtime {
  // The executable of a packaged program starts the application, not a script.
  const packaged = !/^node/i.test(basename(process.execPath));
  return { path: (packaged && findOnPath('node')) || process.execPath, version: process.version };
}

async function probePython(): Promise<Runtime | null> {
  const options = { timeout: PROBE_TIMEOUT_MS, killSignal: 'SIGKILL', windowsHide: true } as const;
  for (const path of PYTHON_CANDIDATES) {
    const answer = await promisify(execFile)(path, ['--version'], options).catch(() => null);
    if (answer) return { path, version: answer.stdout.trim() };
  }
  return null;
}
