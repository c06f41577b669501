/*
 * Turns a policy's subject, scope and time of change into short display texts.
 */
import type { PermissionPolicy } from '#bridge';

const DAY_MS = 86_400_000;

export function formatSubject({ subjectKind, subject }: PermissionPolicy): string {
  return `${subjectKind === 'tool' ? 'Tool' : 'Risk'}: ${subject}`;
}

/** The task or folder that a policy holds for. */
export function formatScopeMeta({ scope, conversationId, workspacePath }: PermissionPolicy): string | undefined {
  if (scope === 'conversation') return conversationId && `Conversation ${conversationId.slice(0, 8)}…`;
  return scope === 'workspace' ? workspacePath : undefined;
}

/**
 * Counts full days of 24 hours and treats 30 of them as a month: 29 days give "29 days ago", 45
 * give "1 month ago". A time in the future reads "today".
 */
export function formatAge(at: number, now = Date.now()): string {
  const days = Math.floor((now - at) / DAY_MS);
  if (days < 1) return 'today';
  const [count, unit] = days < 30 ? [days, 'day'] : [Math.floor(days / 30), 'month'];
  return `${count} ${unit}${count === 1 ? '' : 's'} ago`;
}
