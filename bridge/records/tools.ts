import type { Fields, TaskEvent } from './common';

export type ToolRisk = 'read' | 'write' | 'network' | 'destructive' | 'secret' | 'sandboxBypass';

/** What the user's rules and the model are told about a tool. */
export interface ToolDescriptor {
  id: string;
  name: string;
  title: string;
  description: string;
  providerKind: 'native' | 'mcp';
  providerId: string;
  inputSchema: Fields;
  risks: ToolRisk[];
  requiresApproval: boolean;
  enabled: boolean;
  selfApproves?: boolean;
  parallelizable?: boolean;
  mutates: boolean;
  lazy: boolean;
  transcriptHidden?: boolean;
  tags: string[];
  /** Whom to call for an MCP tool. Its id cannot tell: a server's id may itself hold "__". */
  mcp?: { serverId: string; toolName: string };
}

/** The tools that the lazy surface offers without a search. */
export const CORE_SURFACE_NAMES: readonly string[] = [
  ...['shell_command', 'apply_patch', 'workspace_context', 'view_image', 'web_search', 'ask_user_question'],
  ...['update_plan', 'enter_plan_mode', 'exit_plan_mode', 'get_goal', 'read_tool_result', 'skill_open'],
];

export type ToolStub = Omit<ToolDescriptor, 'inputSchema'>;

export type ToolEndStatus = 'done' | 'error' | 'denied';

/** The audit row of one tool call. */
export interface ToolCallRecord {
  id: string;
  toolId: string;
  name: string;
  conversationId?: string;
  args: Fields;
  startedAt: number;
  finishedAt?: number;
  status: 'running' | ToolEndStatus;
  /** A preview of the result of a call that did not fail. */
  result?: string;
  error?: string;
  durationMs?: number;
  /** "none", "plan-mode", or the source of the approval's outcome. */
  approvalSource?: string;
  /** The call that started this one, for a sub-agent. */
  parentCallId?: string;
}

export interface ToolCallEvent extends TaskEvent {
  callId: string;
  serverId: string;
  toolName: string;
  title: string;
  risks: ToolRisk[];
  providerKind: ToolDescriptor['providerKind'];
  startedAt: number;
  args: Fields;
  transcriptHidden?: boolean;
}

export interface ToolCallResultEvent extends TaskEvent {
  callId: string;
  /** Whole, also when the model gets only a preview. */
  result: string;
  duration: number;
  status: 'success' | 'error' | 'denied';
}
