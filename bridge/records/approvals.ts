import type { Fields } from './common';
import type { ToolRisk } from './tools';

export type Decision = 'allow' | 'deny';

/** How long an answer holds. "always" is stored as a global policy. */
export type ApprovalScope = 'once' | 'conversation' | 'workspace' | 'always';

/** The question put to the user before a risky tool call. */
export interface ApprovalRequest {
  callId: string;
  toolId: string;
  name: string;
  /** "internal" for most native tools. */
  serverId: string;
  providerKind: 'native' | 'mcp';
  risks: ToolRisk[];
  args: Fields;
  conversationId?: string;
  correlationId?: string;
  /** What "this workspace" means: the task's folder, leaving its worktree aside. Absent, the active workspace. */
  workspacePath?: string;
  /** Skips every stored policy, so that the user is always asked. */
  dangerous?: boolean;
}

export interface ApprovalResponse {
  callId: string;
  decision: Decision;
  scope: ApprovalScope;
}

export interface ApprovalOutcome {
  decision: Decision;
  /** "policy:<id>", "modal" or "no-window", with "+sandbox-bypass" appended for a dangerous request. */
  source: string;
  /** Present only when the user answered this very request. */
  scope?: ApprovalScope;
}

export type PolicyScope = 'conversation' | 'workspace' | 'global';

export interface PolicyInput {
  scope: PolicyScope;
  subjectKind: 'tool' | 'risk';
  /** A tool id, or the name of a risk. */
  subject: string;
  decision: Decision;
  conversationId?: string;
  workspacePath?: string;
}

export interface PermissionPolicy extends PolicyInput {
  id: string;
  createdAt: number;
  updatedAt: number;
}

export interface AskUserOption {
  label: string;
  description?: string;
  /** Markdown, shown while the option has the focus. */
  preview?: string;
}

export interface AskUserInput {
  question: string;
  /** A short label for the question. */
  header: string;
  /** Two to four. */
  options: AskUserOption[];
  multiSelect?: boolean;
  timeoutMs?: number;
}

export interface AskUserQuestion extends Required<AskUserInput> {
  requestId: string;
  askedAt: number;
}

export type WaitingQuestion = Pick<AskUserQuestion, 'requestId' | 'question' | 'header' | 'askedAt'>;

/** A label need not be one of the options: the user may type an answer of their own. */
export type AskUserAnswer =
  | { kind: 'single'; label: string; notes?: string; header?: string }
  | { kind: 'multi'; labels: string[]; notes?: string; header?: string }
  | { kind: 'timeout' }
  | { kind: 'cancelled' };
