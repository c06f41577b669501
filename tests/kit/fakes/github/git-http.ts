import { execFile } from 'node:child_process';
import type { IncomingMessage } from 'node:http';
import { promisify } from 'node:util';
import { PLAIN_GIT } from '../../git';

/** Has git's own server program answer one request of a clone or a push. `path` begins below the repository. */
export async function serveGit(folder: string, path: string, request: IncomingMessage, input: Buffer) {
  const env = {
    ...PLAIN_GIT,
    PATH: process.env.PATH,
    GIT_PROJECT_ROOT: folder,
    GIT_HTTP_EXPORT_ALL: '1',
    REMOTE_USER: 'x-access-token',
    PATH_INFO: path,
    REQUEST_METHOD: request.method,
    QUERY_STRING: request.url?.split('?')[1],
    CONTENT_TYPE: request.headers['content-type'],
    HTTP_CONTENT_ENCODING: request.headers['content-encoding'],
  };
  const running = promisify(execFile)('git', ['http-backend'], { env, encoding: 'buffer', maxBuffer: Infinity });
  // For some requests it ends without reading.
  running.child.stdin?.on('error', () => {}).end(input);
  const { stdout } = await running;
  const headersEnd = stdout.indexOf('\r\n\r\n');
  const headers = stdout
    .toString('utf8', 0, headersEnd)
    .split('\r\n')
    .map((line) => line.split(': '));
  return { headers: Object.fromEntries(headers), body: stdout.subarray(headersEnd + 4) };
}
