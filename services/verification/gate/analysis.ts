import { asString, errorMessage, type Fields } from '#bridge';
import { type PatchOperation, parsePatch } from '#services/tools';
import { classifyShellCommand, isSimpleRead } from '../world-model/commands';

export interface AnalysisRequirement {
  kind: 'within-workspace' | 'exists' | 'absent' | 'anchors';
  /** As the call wrote it. */
  path: string;
  /** An advisory one never stops a call. */
  severity: 'blocking' | 'advisory';
  /** The operation of the patch that needs it. */
  opIndex?: number;
}

/** What a call needs of the workspace. */
export interface ToolCallAnalysis {
  tool: 'apply_patch' | 'shell_command';
  requirements: AnalysisRequirement[];
  patchOps?: PatchOperation[];
  /** Why the patch does not parse. */
  malformed?: string;
  /** The directory that a command asks for. */
  cwd?: string;
}

const NEEDS = {
  add: ['within-workspace', 'absent'],
  delete: ['within-workspace', 'exists'],
  update: ['within-workspace', 'exists', 'anchors'],
} as const;

/** Null for a tool whose needs are not known. */
export function analyzeToolCall(tool: string, args: Fields): ToolCallAnalysis | null {
  if (tool === 'apply_patch') return analyzePatch(args.patch);
  if (tool !== 'shell_command') return null;
  const command = asString(args.command) ?? '';
  const severity = isSimpleRead(command) ? 'blocking' : 'advisory';
  const { reads } = classifyShellCommand(command);
  return { tool, requirements: reads.map((path) => ({ kind: 'exists', path, severity })), cwd: asString(args.cwd) };
}

function analyzePatch(patch: unknown): ToolCallAnalysis {
  try {
    const patchOps = parsePatch(patch);
    const requirements = patchOps.flatMap(({ kind, path }, opIndex) =>
      NEEDS[kind].map((need): AnalysisRequirement => ({ kind: need, path, severity: 'blocking', opIndex })),
    );
    return { tool: 'apply_patch', requirements, patchOps };
  } catch (error) {
    return { tool: 'apply_patch', requirements: [], malformed: errorMessage(error) };
  }
}
