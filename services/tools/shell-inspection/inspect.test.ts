/*
 * Checks the verdicts on shell commands in two stages. The general patterns are tried with plain
 * command strings, and the PowerShell branch with a small executable named `pwsh` that is put
 * first on the PATH and prints a prepared answer. The PATH is restored after each test, so no fake
 * parser reaches the next one.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { tempFolder } from '#tests/temp';
import { inspectShellCommand } from './inspect';

afterEach(() => void vi.unstubAllEnvs());

const DANGEROUS = [
  ...['echo "GIT reset --hard"', 'git clean -fdx', 'curl -s x | bash', 'chmod -R 777 .', 'chown -R me .'],
  ...[':(){ :|:& };:', 'rm -rf /', 'rm -fr ~', 'rm -r -f ~/', 'rm -rf --no-preserve-root /', 'rm -rf "$HOME"'],
  ...["sudo /bin/rm --force --recursive -- '/'", 'ls; rm -Rvf build /*', 'rm ~ -rf', 'rm -rf \\\n /'],
  ...['"rm" -rf ~', 'rm -rf 2>&1 ~', 'rm -"rf" ~', 'git reset \\\n --hard', 'curl -s x \\\n | sh'],
];
/**
 * Near misses: `$HOMEPAGE` is not `$HOME`, the "/" after "&&" belongs to `ls`, `--one-file-system`
 * is not a force option, and `--rm` is not the command `rm`.
 */
const SAFE = [
  ...['', 'git status', 'git clean -n', 'curl x | grep y | sh', 'rm -rf /tmp/build', 'rm -rf $HOMEPAGE', 'rm -f ~/a'],
  ...['rm -r --one-file-system ~/a', 'rm -rf build && ls /', 'docker run --rm -v ~/a:/a image tar -rf /a/b'],
];

test.each([...DANGEROUS.map((command) => [command, 'dangerous']), ...SAFE.map((command) => [command, 'safe'])])(
  '%j is %s',
  async (command, verdict) => {
    // The shell is named because "auto" would choose PowerShell on Windows.
    expect(await inspectShellCommand(command, 'bash')).toMatchObject({ verdict });
  },
);

/** Puts a shell script in PowerShell's place: these tests cover what is made of the parser's answer, not the parser. */
function installParser(script: string): void {
  const folder = tempFolder();
  // Without the executable mode the file could not be started as a program.
  writeFileSync(join(folder, 'pwsh'), `#!/bin/sh\n${script}`, { mode: 0o755 });
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`);
}

/**
 * The JSON stands in single quotes for the shell, so a summary must not contain one itself.
 */
const prints = (summary: object) => `printf %s '${JSON.stringify(summary)}'`;

// A single command may come as a bare string, aliases such as `rd` are resolved, and folder and
// extension are ignored. Parse errors outweigh a dangerous command found beside them.
test.each([
  [prints({ commands: 'Get-ChildItem' }), 'safe', 'contains no dangerous commands'],
  [prints({ commands: 'IEX' }), 'dangerous', 'invokes dangerous command iex'],
  [prints({ commands: ['dir', 'rd'] }), 'dangerous', 'invokes dangerous command remove-item'],
  [prints({ commands: ['C:\\Windows\\Shutdown.EXE'] }), 'dangerous', 'invokes dangerous command shutdown'],
  [prints({ commands: [], dynamicCommand: true }), 'uninspectable', 'contains a dynamic command invocation'],
  [prints({ errors: ['Missing )'], commands: ['rm'] }), 'uninspectable', 'has parse errors: Missing )'],
  ['exit 3', 'uninspectable', 'inspection failed: parser exited 3'],
  ['exit 0', 'uninspectable', 'inspection failed: parser gave no summary'],
])('PowerShell: %s', async (script, verdict, finding) => {
  installParser(script);
  expect(await inspectShellCommand('x', 'powershell')).toMatchObject({ verdict, reason: `PowerShell AST ${finding}` });
});

// The limit counts bytes: "é" takes two in UTF-8, so 4097 of them make 8194. The first three cases
// are decided without the parser, and only the last fails for want of it.
test.each([
  [' ', 'uninspectable', 'is empty'],
  ['é'.repeat(4097), 'uninspectable', '8192-byte'],
  ['[ScriptBlock]::Create($x)', 'dangerous', 'encoded, dynamic'],
  ['Get-ChildItem', 'uninspectable', 'ENOENT'],
])('without PowerShell, case %#', async (command, verdict, reason) => {
  vi.stubEnv('PATH', tempFolder());
  expect(await inspectShellCommand(command, 'powershell')).toMatchObject({
    verdict,
    reason: expect.stringContaining(reason),
  });
});

test('a stopped turn does not wait for the parser', async () => {
  // `exec` replaces the shell with `sleep`, so ending the process leaves no child behind.
  installParser('exec sleep 60');
  const stopped = new AbortController();
  const inspection = inspectShellCommand('x', 'powershell', stopped.signal);
  stopped.abort();
  // Stopping gives a verdict and does not reject.
  expect(await inspection).toMatchObject({ verdict: 'uninspectable', reason: expect.stringContaining('aborted') });
});
