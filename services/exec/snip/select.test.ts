/*
 * Checks command splitting and filter choice together, because selectFilter works on what
 * parseCommand returns. The first table compares the parsed words; the other tests go from a
 * command line to the name of the chosen filter.
 */
import { expect, test } from 'vitest';
import { parseCommand } from './command-line';
import type { SnipMatch } from './format';
import { selectFilter } from './select';

// Leading assignments are skipped. An option right after the head leaves `sub` unset, so `status`
// after `-C dir` is among the flags. Redirections such as `2>&1`, a trailing `&` and outer
// newlines do not make a chain.
test.each([
  ['git -C dir status', { head: 'git', flags: ['-C', 'dir', 'status'] }],
  [`CI=1 FOO='a b' cargo test -q`, { head: 'cargo', sub: 'test', flags: ['-q'] }],
  ['A=1', { head: '', flags: [] }],
  [String.raw`echo 'a\ |' x"\"\n;" b\ \;c "" "open`, { head: 'echo', sub: 'a\\ |', flags: ['x"\\n;', 'b ;c', 'open'] }],
  ['git sta\\\ntus \\\n -s\r\n', { head: 'git', sub: 'status', flags: ['-s\r'] }],
  ['\nsleep 5 2>&1 &\n', { head: 'sleep', sub: '5', flags: ['2>&1', '&'] }],
  [`grep 'a &&' \\& b`, { head: 'grep', sub: 'a &&', flags: ['&', 'b'] }],
  ['git commit -m "one\ntwo"', { head: 'git', sub: 'commit', flags: ['-m', 'one\ntwo'] }],
])('splits the single command %j', (line, words) => {
  expect(parseCommand(line)).toEqual({ ...words, isChain: false });
});

/**
 * The order matters: `git log` fits the first two, and `git` takes over where an excluded flag
 * rules out `log`.
 */
const MATCHES: Record<string, SnipMatch> = {
  log: { command: 'git', subcommand: 'log', excludeFlags: ['--stat', '-p'] },
  git: { command: 'git' },
  migrate: { command: 'prisma', subcommand: 'migrate', viaNpx: true, excludeFlags: ['--help', 'reset'] },
};

function selected(line: string): string | undefined {
  const filters = Object.entries(MATCHES).map(([name, match]) => ({ name, match, description: '', pipeline: [] }));
  return selectFilter(parseCommand(line), filters)?.name;
}

// `--stat` also excludes `--stat=100` but not `--statistics`, and `-p` does not exclude `-pv`.
test.each([
  ['log', ['git log', 'git log --statistics -pv']],
  ['git', ['git status', 'git log --stat=100', 'git log -p']],
  ['migrate', ['prisma migrate', 'npx prisma -q migrate reset', 'pnpm dlx prisma migrate', 'yarn dlx prisma migrate']],
  [undefined, ['/usr/bin/git log', 'npx git log', 'npx -y prisma migrate', 'pnpm exec prisma migrate']],
  [undefined, ['prisma migrate reset', 'npx prisma migrate --help', 'npx prisma generate', 'pnpm dlx', '']],
])('selects %s for %j', (name, lines) => {
  expect(lines.map(selected)).toEqual(lines.map(() => name));
});

// `git status` alone would select `git`, so an undefined result here comes from the chain check.
test.each([' && ', '||', ' | ', ';', '\n', ' & ', '& '])('gives no filter to two commands joined by %j', (joint) => {
  expect(selected(`git status${joint}npm test`)).toBeUndefined();
});
