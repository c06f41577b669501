/*
 * Shows the shell for the active owner and the chosen kind, under a header with its controls. One
 * effect owns both the widget and its connection: it builds them anew when the session or the
 * restart count changes, and its cleanup ends them. What the connection reports is merged into the
 * state that the header shows. Terminating asks the bridge directly, while restarting goes through
 * that effect.
 */
import type { Terminal } from '@xterm/xterm';
import { X } from 'lucide-react';
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import type { ShellKind } from '#bridge';
import { Badge, Button, classes, focusComposer, IconButton, Select, StateLine, type Tone, Toolbar } from '#ui/kit';
import { request, toast, useUiStore } from '#ui/state';
import { sessionId } from './attach';
import { connectShell, type ShellState } from './connect';
import styles from './terminal.module.css';
import { isTerminalShortcut, openWidget } from './widget';

export { loadTerminalFont } from './widget';

/**
 * The order counts outside Windows too, where labels come from the place in this list: 'cmd' is
 * second and becomes "Shell 2".
 */
const WINDOWS_SHELLS: { value: ShellKind; label: string }[] = [
  { value: 'powershell', label: 'PowerShell' },
  { value: 'cmd', label: 'Command Prompt' },
  { value: 'git-bash', label: 'Git Bash' },
  { value: 'wsl', label: 'WSL' },
];
/** Elsewhere every kind starts the user's own shell, each in a session of its own. */
const OWN_SHELLS = WINDOWS_SHELLS.map(({ value }, index) => ({ value, label: `Shell ${index + 1}` }));

const STATUS_TONE: Record<ShellState['status'], Tone> = {
  Starting: 'muted',
  Running: 'success',
  Exited: 'muted',
  Unavailable: 'error',
};

/** The shell of the task that is shown. */
export function TerminalPanel() {
  const owner = useUiStore((ui) => ui.activeRightPanelConvId);
  const shellKind = useUiStore((ui) => ui.activeShell);
  const focusRequested = useUiStore((ui) => ui.terminalFocusRequested);
  const id = sessionId(owner, shellKind);
  const host = useRef<HTMLDivElement>(null);
  // A ref, because the effect must read and clear it without causing another render.
  const restartWanted = useRef(false);
  const [restarts, setRestarts] = useState(0);
  const [widget, setWidget] = useState<Terminal>();
  const [{ status, cwd, error }, setShell] = useState<ShellState>({ status: 'Starting' });

  useEffect(() => {
    if (!host.current) return;
    const restart = restartWanted.current;
    // Cleared at once, or a later switch of task or shell kind would restart that shell instead of
    // just connecting to it.
    restartWanted.current = false;
    const widget = openWidget(host.current);
    // After "Restart" the focus is on the button, so typing would miss the new shell. A mere
    // switch of task leaves the focus alone.
    if (restart) widget.focus();
    setWidget(widget);
    // Replaces the whole state, so the directory and error of the previous shell go too.
    setShell({ status: 'Starting' });
    // A change may hold a few fields. Merging keeps the rest: a new status alone leaves the
    // directory standing.
    const disconnect = connectShell(widget, { id, owner, shellKind }, restart, (change) =>
      setShell((shell) => ({ ...shell, ...change })),
    );
    return () => {
      // The connection ends first, while the widget it was given still exists.
      disconnect();
      widget.dispose();
    };
  }, [id, owner, shellKind, restarts]);

  // The request may come before the widget is there. It then stays in the store until this runs
  // again with a widget, and is consumed once the focus has been given.
  useEffect(() => {
    if (!focusRequested || !widget) return;
    widget.focus();
    useUiStore.getState().consumeTerminalFocus();
  }, [focusRequested, widget]);

  function copy(): void {
    navigator.clipboard.writeText(widget?.getSelection() ?? '').catch(showFailure);
  }

  function paste(): void {
    widget?.focus();
    // The widget's own paste is used, so the text takes the same way as one pasted by keyboard.
    navigator.clipboard.readText().then((text) => widget?.paste(text), showFailure);
  }

  async function terminate(): Promise<void> {
    const { success } = await request(window.api.terminal.kill({ id }));
    // On success nothing is set here. The status changes when the connection reports it.
    if (!success) setShell((shell) => ({ ...shell, error: 'The shell could not be terminated.' }));
  }

  function restart(): void {
    restartWanted.current = true;
    // The new count reruns the effect, which finds the flag set above. The flag alone would do
    // nothing, as a ref causes no render.
    setRestarts(restarts + 1);
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only hears the keys of the controls inside.
    <div className={styles.panel} data-terminal-id={id} onKeyDown={hideOnShortcut}>
      <Toolbar className={styles.header}>
        <h2 className="label">Terminal</h2>
        <Select
          variant="quiet"
          aria-label="Terminal shell"
          options={window.api.app.platform === 'win32' ? WINDOWS_SHELLS : OWN_SHELLS}
          value={shellKind}
          onChange={useUiStore.getState().setActiveShell}
        />
        <span className={classes('caption mono truncate', styles.directory)} title={cwd}>
          {cwd}
        </span>
        <Badge role="status" tone={STATUS_TONE[status]}>
          {status}
        </Badge>
        <div className="inline push" data-gap="0">
          <Button size="sm" onClick={copy}>
            Copy
          </Button>
          <Button size="sm" onClick={paste}>
            Paste
          </Button>
          <Button size="sm" aria-label="Terminate shell" disabled={status !== 'Running'} onClick={terminate}>
            Terminate
          </Button>
          <Button size="sm" onClick={restart}>
            Restart
          </Button>
          <IconButton icon={X} label="Hide terminal" onClick={hide} />
        </div>
      </Toolbar>
      {error && <StateLine state="error">{error}</StateLine>}
      <div ref={host} className={styles.screen} />
    </div>
  );
}

/** The window's own key handler leaves all keys in here alone. */
function hideOnShortcut(event: KeyboardEvent): void {
  // The widget ignores this shortcut, so the key comes up to the panel.
  if (!isTerminalShortcut(event.nativeEvent)) return;
  event.preventDefault();
  // A key that is held down hides the dock once. Its repeats are still kept from the browser.
  if (!event.repeat) hide();
}

function hide(): void {
  useUiStore.getState().setTerminalOpen(false);
  // Left on the bare page, the next digit that is typed could answer an approval.
  focusComposer();
}

function showFailure(error: unknown): void {
  toast.error(String(error));
}
