import type { BackgroundShell, MonitorHandle, MonitorReadResult } from '#bridge';
import { formatOutput, STDERR_CAP, STDOUT_CAP } from '../shell-result';

export function formatMonitorHandle(handle: MonitorHandle): string {
  return [
    `Monitor: ${handle.id}`,
    `Process: ${handle.processId}`,
    `Status: ${handle.status}`,
    `Until: ${handle.untilPattern ?? '(none)'}`,
    `Lines buffered: ${handle.lineCount}`,
    `Bytes captured: ${handle.bytesWritten}`,
    `Matched line: ${handle.matchedLine ?? '(none)'}`,
    `Started: ${new Date(handle.startedAt).toISOString()}`,
    `Finished: ${handle.finishedAt === null ? '(still active)' : new Date(handle.finishedAt).toISOString()}`,
  ].join('\n');
}

export function formatCapturedOutput(shell: BackgroundShell): string {
  const stdoutTruncated = shell.stdout.length >= STDOUT_CAP;
  const stderrTruncated = shell.stderr.length >= STDERR_CAP;
  return `${formatBgHeader(shell)}\n${formatOutput({ ...shell, stdoutTruncated, stderrTruncated })}`;
}

export function formatNewLines(shell: BackgroundShell, read: MonitorReadResult, since: number): string {
  return [
    formatBgHeader(shell),
    `Monitor: ${read.handle.id} · status ${read.handle.status} · cursor ${read.cursor}`,
    `--- new lines (since=${since}) ---`,
    read.lines.map(({ stream, line }) => `[${stream}] ${line}`).join('\n') || '(no new lines)',
  ].join('\n');
}

export function summarizeBgShell({ id, command, status, exitCode, startedAt, pid }: BackgroundShell) {
  return { id, command, status, exitCode, durationMs: Date.now() - startedAt, pid };
}

export function summarizeMonitor({ id, processId, status, lineCount, untilPattern }: MonitorHandle) {
  return { id, processId, status, lineCount, untilPattern };
}

function formatBgHeader(shell: BackgroundShell): string {
  return [
    `Process: ${shell.id}`,
    `Command: ${shell.command}`,
    `Cwd: ${shell.cwd}`,
    `Status: ${statusLabel(shell)}`,
    `Duration: ${Date.now() - shell.startedAt}ms`,
    `Bytes captured: ${shell.bytesWritten}`,
  ].join('\n');
}

function statusLabel({ status, exitCode, signal }: BackgroundShell): string {
  if (exitCode !== null) return `${status} (exit ${exitCode})`;
  return signal ? `${status} (signal ${signal})` : status;
}
