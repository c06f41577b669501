// Reading and writing our side of a POSIX pseudo-terminal. node-pty alone is not safe at the end of a shell's life:
// it closes the descriptor with output still unread (the last lines of `seq 5000`, nine times in ten on a busy
// machine), and it goes on writing queued input to that descriptor's number, which may be a file's by then.

import { readSync, writeSync } from 'node:fs';
import type { Socket } from 'node:net';
import { StringDecoder } from 'node:string_decoder';
import type { IPty } from 'node-pty';
import { errorCode } from '#services/base';

const WRITE_RETRY_MS = 5;
const READ_BYTES = 4096;
/** More than the system holds back. A job that outlives the shell could otherwise be read for ever. */
const LAST_READS_MAX = 256;

/** What node-pty's terminal has on macOS and Linux beyond its declared type. */
export type PosixPty = IPty & { fd: number; ptsName: string; _socket: Socket };

export interface MasterSide {
  /** False when the terminal has closed. */
  write(data: string): boolean;
  resize(cols: number, rows: number): boolean;
}

export function openMasterSide(pty: PosixPty, onOutput: (text: string) => void): MasterSide {
  const { fd, _socket: socket } = pty;
  const decoder = new StringDecoder('utf8');
  let unwritten = Buffer.alloc(0);
  let retry: NodeJS.Timeout | undefined;

  // The stream's reads and the last ones need one decoder, so the stream hands over its bytes as they are.
  socket.setEncoding('latin1').on('data', (bytes: string) => onOutput(decoder.write(Buffer.from(bytes, 'latin1'))));
  // Without a listener node-pty throws the error. It closes the terminal, which ends the shell.
  socket.on('error', () => {});

  const close = socket._destroy.bind(socket);
  socket._destroy = (error, done) => {
    clearTimeout(retry);
    onOutput(decoder.end(readWaiting(fd)));
    close(error, done);
  };

  function flush(): void {
    clearTimeout(retry);
    try {
      unwritten = unwritten.subarray(writeSync(fd, unwritten));
    } catch (error) {
      if (errorCode(error) !== 'EAGAIN') unwritten = Buffer.alloc(0);
    }
    if (unwritten.length > 0) retry = setTimeout(flush, WRITE_RETRY_MS);
  }

  return {
    write(data) {
      if (socket.destroyed) return false;
      unwritten = Buffer.concat([unwritten, Buffer.from(data)]);
      flush();
      return true;
    },
    resize(cols, rows) {
      if (!socket.destroyed) pty.resize(cols, rows);
      return !socket.destroyed;
    },
  };
}

function readWaiting(fd: number): Buffer {
  const pieces: Buffer[] = [];
  try {
    while (pieces.length < LAST_READS_MAX) {
      const piece = Buffer.alloc(READ_BYTES);
      const length = readSync(fd, piece);
      if (length === 0) break;
      pieces.push(piece.subarray(0, length));
    }
  } catch {
    // EIO or EAGAIN: that was all.
  }
  return Buffer.concat(pieces);
}
