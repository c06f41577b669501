// No page may know where a file lies, but our own browser tells it over the protocol (see page/file-paths.ts).

import { randomUUID } from 'node:crypto';
import { HELD_FILES } from '../calls';
import { ignoreFailure, type Session } from './pipe';

export async function readHeldPaths(session: Session, count: number): Promise<string[]> {
  const objectGroup = randomUUID();
  async function pathAt(index: number): Promise<string> {
    const { result } = await session.send('Runtime.evaluate', { expression: `${HELD_FILES}[${index}]`, objectGroup });
    return (await session.send('DOM.getFileInfo', { objectId: result.objectId ?? '' })).path;
  }
  const paths = await Promise.all(Array.from({ length: count }, (_, index) => pathAt(index).catch(() => '')));
  ignoreFailure(session.send('Runtime.releaseObjectGroup', { objectGroup }));
  return paths;
}
