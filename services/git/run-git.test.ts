/*
 * Runs git through `runGit` as a real child process and checks the result it hands back, both when
 * git runs and when it cannot. Temporary folders stand in for the working folder and the PATH, and
 * one test puts a shell script named git in front of the real one. Stubbed environment variables
 * are undone after each test, so a changed PATH does not reach the next one.
 */
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { tempFolder, writeFiles } from '#tests/temp';
import { isValidRefName } from './ref-names';
import { runGit } from './run-git';

afterEach(() => vi.unstubAllEnvs());

/**
 * Git hands an alias that begins with "!" to a shell and appends the remaining arguments, so the
 * script sees the environment and arguments that really reached the child.
 */
const runScript = (script: string, ...args: string[]) =>
  runGit(['-c', `alias.x=!${script}`, 'x', ...args], tempFolder());

test('arguments arrive unchanged, and git may neither prompt nor take optional locks', async () => {
  // `printf` repeats its format for each argument, so three variables and one text print as four
  // fields, each closed by "|".
  const script = 'printf "%s|" $GIT_TERMINAL_PROMPT $GIT_OPTIONAL_LOCKS $LANGUAGE';
  expect(await runScript(script, 'a "b" $c; d')).toEqual({ stdout: '0|0|en|a "b" $c; d|', stderr: '', code: 0 });
  await expect(runGit([7 as never])).rejects.toThrow('must be strings');
});

test('a git that cannot start says why', async () => {
  const gone = join(tempFolder(), 'gone');
  expect(await runGit(['status'], gone)).toEqual({ stdout: '', stderr: expect.stringContaining(gone), code: -1 });
  expect(await runGit(['a\0b'])).toMatchObject({ stderr: expect.stringContaining('null bytes'), code: -1 });
  vi.stubEnv('PATH', tempFolder());
  expect(await runGit(['status'])).toEqual({ stdout: '', stderr: 'git was not found on PATH', code: -1 });
});

test('a git that is killed keeps its output, and one that floods is ended', async () => {
  const bin = tempFolder();
  // `$3` is the caller's first argument, because `runGit` puts `-c` and `core.fsmonitor=` before
  // it.
  writeFiles(bin, { git: '#!/bin/sh\n[ "$3" = flood ] && exec yes\necho so far; kill -9 $$' }, 0o755);
  vi.stubEnv('PATH', `${bin}:${process.env.PATH}`);
  expect(await runGit(['die'])).toEqual({ stdout: 'so far\n', stderr: '', code: -1 });
  expect(await runGit(['flood'])).toEqual({ stdout: '', stderr: 'git output too large', code: -1 });
}, 60_000);

test('only plain names count as ref names', () => {
  const valid = ['feature/x-1.2', 'a/b_c', 'a'.repeat(200)];
  const invalid = ['', 'a'.repeat(201), '-x', 'a..b', 'a b', 'a:b', '@{u}', 'é', 'a\n', 7];
  expect([...valid, ...invalid].filter(isValidRefName)).toEqual(valid);
});
