import { monitor, shellBg, unexposed } from '#bridge';
import { handle, push } from '#services/base';
import { getActiveWorkspace } from '#services/settings';
import { lineAllowance } from './line-allowance';
import { destroyMonitor, listMonitors, monitorBus, readMonitor, startMonitor, stopMonitor } from './monitors';
import {
  destroyBackgroundShell,
  executeShellCommandInBackground,
  getBackgroundShell,
  killBackgroundShell,
  listBackgroundShells,
  shellBackgroundBus,
} from './shells';

/** The buses last as long as the process, and so does their wiring. */
let busesWired = false;

export function registerMonitorHandlers(): void {
  ensureBusesWired();

  handle(shellBg.spawn, (args) => executeShellCommandInBackground(args, getActiveWorkspace()));
  handle(shellBg.list, listBackgroundShells);
  handle(shellBg.get, (processId) => {
    const shell = getBackgroundShell(processId);
    if (!shell) throw new Error('unknown processId');
    return shell;
  });
  handle(shellBg.kill, (processId) => ({ killed: killBackgroundShell(processId) }));
  handle(shellBg.destroy, destroyBackgroundShell);

  handle(monitor.start, startMonitor);
  handle(monitor.read, readMonitor);
  handle(monitor.stop, (streamId) => void stopMonitor(streamId));
  handle(monitor.destroy, destroyMonitor);
  handle(monitor.list, listMonitors);
}

/** This comes before the first monitor subscribes, so the window hears of a line before any monitor does. */
function ensureBusesWired(): void {
  if (busesWired) return;
  busesWired = true;
  const allowsShellLine = lineAllowance();
  const allowsMonitorLine = lineAllowance();
  shellBackgroundBus.on('bg-line', (event) => allowsShellLine(event.processId, event) && push(shellBg.onLine, event));
  shellBackgroundBus.on('bg-exit', (event) => push(shellBg.onExit, event));
  monitorBus.on(
    'monitor:line',
    (event) => allowsMonitorLine(event.processId, event.entry) && push(monitor.onLine, event),
  );
  monitorBus.on('monitor:matched', (event) => push(monitor.onMatched, event));
  monitorBus.on('monitor:exit', (event) => push(monitor.onExit, event));
  monitorBus.on('monitor:stopped', (event) => push(unexposed.onMonitorStopped, event));
}
