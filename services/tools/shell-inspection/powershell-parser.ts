// Only PowerShell can tell which words of a PowerShell command are commands. It parses the text and runs none of it.

import { type ExecFileException, execFile } from 'node:child_process';
import { isRecord, listOf, parseJson } from '#services/base';

const TIMEOUT_MS = 15_000;
const MAX_OUTPUT_BYTES = 1024 * 1024;
const SCRIPT_FROM_INPUT = ['-NoLogo', '-NoProfile', '-NonInteractive', '-Command', '-'];

interface PowerShellAstSummary {
  errors: string[];
  commands: string[];
  /** Some command has no name until it runs, as in `& $x`. */
  dynamicCommand: boolean;
}

/** Throws when the parser cannot be run or gives no answer. */
export async function runPowerShellParser(source: string, signal?: AbortSignal): Promise<PowerShellAstSummary> {
  const script = parserScript(source);
  let run = await runScript(script, signal);
  // The first start of PowerShell after a boot can take this long.
  if (run.error?.killed) run = await runScript(script, signal);
  const { error, stdout, stderr } = run;
  if (error?.killed) throw new Error(`parser did not answer within ${TIMEOUT_MS} ms`);
  if (typeof error?.code === 'number') throw new Error(stderr.trim() || `parser exited ${error.code}`);
  if (error) throw error;

  // A script that fails can still exit with 0. Its silence must not pass for a command without dangers.
  const summary = parseJson(stdout);
  if (!isRecord(summary)) throw new Error(stderr.trim() || 'parser gave no summary');
  return {
    errors: normalizeArray(summary.errors),
    commands: normalizeArray(summary.commands),
    dynamicCommand: summary.dynamicCommand === true,
  };
}

/** The command travels as Base64, which cannot break out of its quotes. */
function parserScript(source: string): string {
  const statements = [
    "$ErrorActionPreference = 'Stop'",
    `$source = [Text.Encoding]::UTF8.GetString([Convert]::FromBase64String('${Buffer.from(source).toString('base64')}'))`,
    '$tokens = $null; $errors = $null; $commands = @(); $dynamic = $false',
    '$tree = [Management.Automation.Language.Parser]::ParseInput($source, [ref]$tokens, [ref]$errors)',
    '$nodes = $tree.FindAll({ param($node) $node -is [Management.Automation.Language.CommandAst] }, $true)',
    'foreach ($node in $nodes) { $name = $node.GetCommandName()',
    'if ([string]::IsNullOrWhiteSpace($name)) { $dynamic = $true } else { $commands += $name } }',
    '$summary = @{ errors = @($errors | ForEach-Object { $_.Message }); commands = $commands; dynamicCommand = $dynamic }',
    '[Console]::Out.Write(($summary | ConvertTo-Json -Compress -Depth 4))',
  ];
  return statements.join('; ') + '\n';
}

function runScript(script: string, signal?: AbortSignal) {
  const program = process.platform === 'win32' ? 'powershell.exe' : 'pwsh';
  const limits = { timeout: TIMEOUT_MS, maxBuffer: MAX_OUTPUT_BYTES, killSignal: 'SIGKILL', signal } as const;
  return new Promise<{ error: ExecFileException | null; stdout: string; stderr: string }>((resolve) => {
    const child = execFile(program, SCRIPT_FROM_INPUT, { ...limits, windowsHide: true }, (error, stdout, stderr) =>
      resolve({ error, stdout, stderr }),
    );
    // A parser that ends before it has read the script reports that by its exit.
    child.stdin?.on('error', () => {}).end(script);
  });
}

/** PowerShell may write a list of one as its only element. */
function normalizeArray(value: unknown): string[] {
  return typeof value === 'string' && value !== '' ? [value] : listOf(value).map(String);
}
