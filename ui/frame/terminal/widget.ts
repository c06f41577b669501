import { FitAddon } from '@xterm/addon-fit';
import { Terminal } from '@xterm/xterm';
import '@xterm/xterm/css/xterm.css';
import { shortcutCommand } from '#ui/state';

const FONT_SIZE_PX = 13;
const SCROLLBACK_LINES = 5000;

const fontFamily = () => getComputedStyle(document.documentElement).getPropertyValue('--font-mono');

/** The widget measures its cells once, so its font must be there before it opens. */
export async function loadTerminalFont(): Promise<void> {
  await document.fonts.load(`${FONT_SIZE_PX}px ${fontFamily()}`).catch(() => {});
}

export function isTerminalShortcut(event: KeyboardEvent): boolean {
  return shortcutCommand(event)?.id === 'tool.terminal';
}

/** A terminal that fills `host` for as long as it lives. */
export function openWidget(host: HTMLElement): Terminal {
  const widget = new Terminal({
    cursorBlink: true,
    fontFamily: fontFamily(),
    fontSize: FONT_SIZE_PX,
    scrollback: SCROLLBACK_LINES,
  });
  // To a shell Ctrl+J is Enter: hiding the dock would run a half-typed command.
  widget.attachCustomKeyEventHandler((event) => !isTerminalShortcut(event));

  const fitter = new FitAddon();
  widget.loadAddon(fitter);
  widget.open(host);
  function fit(): void {
    // Without a size it would shrink to two columns, and the shell with it.
    if (host.clientWidth > 0 && host.clientHeight > 0) fitter.fit();
  }
  fit();
  const sizes = new ResizeObserver(fit);
  widget.loadAddon({ activate: () => sizes.observe(host), dispose: () => sizes.disconnect() });
  return widget;
}
