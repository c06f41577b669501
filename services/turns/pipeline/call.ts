import type { Fields, ToolDescriptor } from '#bridge';
import type { TaskWorkspace } from '#services/verification';

/** Begins the id of a call that was read out of a model's text. */
export const FALLBACK_ID_PREFIX = 'fb_';

/** The turn whose round made the calls. */
export interface CallingTurn {
  conversationId: string;
  model: string;
  /** Where the tools work: the task's worktree, if it has one. */
  workspacePath?: string;
  signal: AbortSignal;
  correlationId: string;
}

/** The turn as the world model knows it. Without a workspace, the tools work in the program's own directory. */
export function taskWorkspaceOf({ conversationId, workspacePath }: CallingTurn): TaskWorkspace {
  return { conversationId, workspaceRoot: workspacePath || process.cwd() };
}

export interface ToolCallResolution {
  callId: string;
  /** Whole: the round spills it. */
  result: string;
  /** Tells how the world model corrected the arguments, when it did. */
  note?: string;
}

/** A call of a registered tool, with arguments that fit its schema. */
export interface CheckedCall {
  id: string;
  tool: ToolDescriptor;
  args: Fields;
}

/** A check before the start answers the text that ends the call, or the arguments with which it goes on. */
export type GateAnswer = { refusal: string } | { args: Fields; note?: string };
