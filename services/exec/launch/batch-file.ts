// On Windows `npx` and its like are batch files, which only cmd.exe can run. It reads the line twice: once as its
// command, and again where the batch file passes its arguments on. So an argument is escaped twice.

import { join } from 'node:path';
import { findOnPath } from '../sandbox/find-on-path';
import type { ProcessSpec } from './launch';
import { windowsSystemFolder } from './process-group';

const BATCH_FILE = /\.(cmd|bat)$/i;

/** Runs a batch file of Windows through cmd.exe, and leaves every other command as it is. */
export function throughBatchFile(spec: ProcessSpec, platform: string = process.platform): ProcessSpec {
  if (platform !== 'win32') return spec;
  const file = findOnPath(spec.cmd, spec.env.PATH ?? spec.env.Path, platform) ?? spec.cmd;
  if (!BATCH_FILE.test(file)) return spec;
  if (spec.args.some((arg) => /[\r\n]/.test(arg))) throw new Error(`${spec.cmd} cannot take an argument of two lines`);
  const line = [escapeForCmd(file), ...spec.args.map((arg) => escapeForCmd(escapeForCmd(quote(arg))))].join(' ');
  const cmd = join(windowsSystemFolder(), 'cmd.exe');
  return { ...spec, cmd, args: ['/d', '/s', '/c', `"${line}"`], windowsVerbatimArguments: true };
}

/** Backslashes count as escapes only before a quotation mark. */
function quote(arg: string): string {
  return `"${arg.replace(/(\\*)"/g, '$1$1\\"').replace(/\\+$/, '$&$&')}"`;
}

function escapeForCmd(text: string): string {
  return text.replace(/[()[\]%!^"`<>&|;, *?]/g, '^$&');
}
