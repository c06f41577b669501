import { expect, test } from 'vitest';
import { throughBatchFile } from './batch-file';

test('the arguments of a batch file are escaped for both readings of cmd.exe', () => {
  const spec = { cmd: 'npx.cmd', args: ['a&b', '%PATH%', '"q"', 'c\\'], cwd: '.', env: { PATH: '' } };
  const quoted = ['a^^^&b', '^^^%PATH^^^%', '\\^^^"q\\^^^"', 'c\\\\'].map((arg) => `^^^"${arg}^^^"`);
  expect(throughBatchFile(spec, 'win32').args).toEqual(['/d', '/s', '/c', `"npx.cmd ${quoted.join(' ')}"`]);
  expect(throughBatchFile(spec, 'linux')).toBe(spec);
});
