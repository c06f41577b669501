import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { findOnPath } from '#services/exec';

const NOT_FOUND =
  "VS Code's `code` CLI was not found on PATH. Install VS Code or add it to PATH (Command Palette → Shell Command: Install 'code' command in PATH).";

/** `target` must be absolute, or it could be taken for an option. Resolves as soon as the editor has started. */
export async function openInVSCode(target: string): Promise<void> {
  const program = findEditor();
  if (!program) throw new Error(NOT_FOUND);
  // Not through `launch`, whose children end at quit: the editor must outlive this program.
  const editor = spawn(program, [target], { detached: true, stdio: 'ignore' });
  editor.unref();
  await once(editor, 'spawn');
}

function findEditor(): string | null {
  const command = findOnPath('code');
  if (!command || process.platform !== 'win32') return command;
  // On Windows the command is a script in the folder "bin", and a script needs a shell.
  const program = join(command, '..', '..', 'Code.exe');
  return existsSync(program) ? program : null;
}
