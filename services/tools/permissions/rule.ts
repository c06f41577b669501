/*
 * Decides from a tool's descriptor alone whether the user must consent to it: flags are weighed
 * first, then the declared risks.
 */
import type { ToolDescriptor, ToolRisk } from '#bridge';

/** Reading and writing do not need the user's consent by themselves. */
const GATING_RISKS: ReadonlySet<ToolRisk> = new Set(['network', 'destructive', 'secret', 'sandboxBypass']);

export function risksCarrySandboxBypass(risks: readonly ToolRisk[]): boolean {
  return risks.includes('sandboxBypass');
}

export function descriptorNeedsApproval(
  descriptor: Pick<ToolDescriptor, 'risks' | 'requiresApproval' | 'selfApproves'> | undefined,
): boolean {
  // `selfApproves` wins over both `requiresApproval` and a gating risk.
  if (!descriptor || descriptor.selfApproves) return false;
  return descriptor.requiresApproval || descriptor.risks.some((risk) => GATING_RISKS.has(risk));
}
