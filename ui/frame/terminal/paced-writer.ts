import type { Terminal } from '@xterm/xterm';

/** In characters. That is about what the scrollback holds, so what is dropped would have scrolled away. */
const MAX_BACKLOG = 500_000;
/** The widget reads a piece in one go, and the window stands still meanwhile. */
const PIECE_LENGTH = 16_000;

/**
 * A program can print faster than the widget reads. Left to itself the widget queues it all, and scrolls on for many
 * seconds after Ctrl+C. The answered function writes to it, and skips the oldest unread output of such a flood.
 */
export function pacedWriter(widget: Pick<Terminal, 'write'>): (text: string) => void {
  let backlog = '';
  let writing = false;

  function writeNext(): void {
    writing = backlog !== '';
    if (!writing) return;
    const piece = backlog.slice(0, PIECE_LENGTH);
    backlog = backlog.slice(PIECE_LENGTH);
    widget.write(piece, writeNext);
  }

  return (text) => {
    backlog = (backlog + text).slice(-MAX_BACKLOG);
    if (!writing) writeNext();
  };
}
