// What real tools printed, one file for each family of built-in filters. Only paths and hosts were replaced.

import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { parse } from 'yaml';
import type { ShellResult } from '#services/exec';

export interface CommandOutput extends Pick<ShellResult, 'command' | 'exitCode' | 'stdout' | 'stderr'> {
  family: string;
  /** The built-in filter that is meant for the command. */
  filter: string;
  /** Texts that the model must still read afterwards. */
  keeps: string[];
}

const FOLDER = join(import.meta.dirname, '../fixtures/command-outputs');

export function readCommandOutputs(): CommandOutput[] {
  return readdirSync(FOLDER).flatMap((file) => {
    const outputs: CommandOutput[] = parse(readFileSync(join(FOLDER, file), 'utf8'));
    return outputs.map((output) => ({ ...output, family: file.replace('.yaml', '') }));
  });
}

/** The result of a command that ran to its end. */
export function shellResult(fields: Partial<ShellResult>): ShellResult {
  const output = { stdout: '', stderr: '', stdoutTruncated: false, stderrTruncated: false };
  return { command: '', cwd: '/', exitCode: 0, signal: null, durationMs: 1, timedOut: false, ...output, ...fields };
}
