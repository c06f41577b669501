import { resolve } from 'node:path';
import { perRun } from '#platform';
import { isDirectorySafe } from '#services/base';
import { resolveCwdWithinWorkspace } from './workspace-paths';

const POSIX_CD_RE = /^\s*cd\s+(?:(["'])([^"']+)\1|([^\s&;|]+))/;
const PS_CD_RE = /^\s*(?:cd|set-location|sl)\s+(?:(["'])([^"']+)\1|([^\s&;|]+))/i;

/** By conversation, the directory of its commands that name none. */
const cwdSessions = perRun(() => new Map<string, string>());

/** A directory that has been deleted, or that belongs to an earlier workspace, is forgotten. */
export function sessionCwd(conversationId: string, workspaceRoot: string): string | undefined {
  const cwd = cwdSessions().get(conversationId);
  if (cwd && isUsable(cwd, workspaceRoot)) return cwd;
  cwdSessions().delete(conversationId);
  return undefined;
}

/** Moves the conversation to where the leading change of directory of a successful command went. */
export function followCd(conversationId: string, ran: { command: string; cwd: string }, workspaceRoot: string): void {
  const target = extractCdTarget(ran.command);
  const cwd = target && resolve(ran.cwd, target);
  if (cwd && isUsable(cwd, workspaceRoot)) cwdSessions().set(conversationId, cwd);
}

export function extractCdTarget(command: string, platform: string = process.platform): string | null {
  const [, , quoted, bare] = (platform === 'win32' ? PS_CD_RE : POSIX_CD_RE).exec(command) ?? [];
  return (quoted ?? bare)?.trim() || null;
}

function isUsable(cwd: string, workspaceRoot: string): boolean {
  return resolveCwdWithinWorkspace(workspaceRoot, cwd) !== null && isDirectorySafe(cwd);
}
