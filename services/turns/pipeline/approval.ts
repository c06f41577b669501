import type { ApprovalOutcome, Fields, ToolRisk } from '#bridge';
import { descriptorNeedsApproval, inspectShellCommand, permissionsService, policyWorkspace } from '#services/tools';
import { type CallingTurn, type CheckedCall, FALLBACK_ID_PREFIX } from './call';

/** The decision of the user or of a stored policy. A call that needs none is allowed, with the source "none". */
export async function approve({ id, tool, args }: CheckedCall, turn: CallingTurn): Promise<ApprovalOutcome> {
  const { conversationId, correlationId, signal } = turn;
  const commandRisks = tool.id === 'shell_command' ? await risksOfCommand(args, signal) : [];
  if (!descriptorNeedsApproval(tool) && commandRisks.length === 0) return { decision: 'allow', source: 'none' };

  // A call that was read out of the model's text may have been no more than a quotation.
  const isDangerous = commandRisks.length > 0 || (id.startsWith(FALLBACK_ID_PREFIX) && tool.mutates);
  return permissionsService.requestApprovalDetailed(
    {
      callId: id,
      toolId: tool.id,
      name: tool.name,
      serverId: tool.providerId,
      providerKind: tool.providerKind,
      risks: [...new Set([...tool.risks, ...commandRisks])],
      args,
      conversationId,
      correlationId,
      workspacePath: policyWorkspace(turn),
      ...(isDangerous && { dangerous: true }),
    },
    signal,
  );
}

/** The risks that this one command adds to those of the shell tool. */
async function risksOfCommand(args: Fields, signal: AbortSignal): Promise<ToolRisk[]> {
  const shell = args.shell === 'bash' || args.shell === 'powershell' ? args.shell : 'auto';
  const { verdict } = await inspectShellCommand(String(args.command), shell, signal);
  const risks: ToolRisk[] = [];
  if (args.dangerously_disable_sandbox === true) risks.push('sandboxBypass');
  if (verdict !== 'safe') risks.push('destructive');
  return risks;
}
