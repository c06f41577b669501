// How the dialog and the chip name a request.

import type { ApprovalRequest, ToolRisk } from '#bridge';
import type { Tone } from '#ui/kit';

/** A risk without a tone gets the plain outline badge. */
export const RISK_COLOR: Partial<Record<ToolRisk, Tone>> = {
  write: 'warning',
  network: 'info',
  destructive: 'error',
  secret: 'secret',
};

export function approvalProviderLabel({ providerKind, serverId }: ApprovalRequest): string {
  return providerKind === 'mcp' ? serverId.charAt(0).toUpperCase() + serverId.slice(1) : 'Oskavel';
}

/** The tool's name without its server's prefix. */
export function approvalDisplayName({ name }: ApprovalRequest): string {
  return name.replace(/^.*?__/s, '');
}
