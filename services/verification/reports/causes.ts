/*
 * Explains a task that looked stalled or untrusted, working from figures the caller has already
 * counted. findCauses lays out one candidate for each pattern with a flag for whether it applies,
 * keeps those whose flag is set and strips the flag. The order of the candidates is the order of
 * the result, and severity plays no part in it. If nothing applies, one fixed entry is returned
 * instead, so the list is never empty.
 */
import type { AfterActionCause, AfterActionReport, ToolCallRecord } from '#bridge';
import { preview } from './previews';

/** More assistant turns with tool calls than this make a long loop. */
const LONG_TOOL_LOOP = 8;

const NO_CAUSE: AfterActionCause = {
  severity: 'info',
  title: 'No obvious stall markers',
  detail:
    'The stored history does not show empty assistant turns, tool failures, chat errors, or unfinished model requests.',
};

interface Findings extends Pick<AfterActionReport, 'counts' | 'proof' | 'worldModel'> {
  /**
   * Absent when no call failed. The tool failure text then names 'unknown', as it does for an
   * empty name.
   */
  latestFailedCall?: ToolCallRecord;
  /**
   * Counts correlation ids and not requests: an id with three starts and one end adds 1.
   */
  openCorrelations: number;
}

/** Why a task may have looked stalled or untrusted. */
export function findCauses({
  counts,
  proof,
  worldModel,
  latestFailedCall,
  openCorrelations,
}: Findings): AfterActionCause[] {
  // The detail texts are built even for candidates that do not apply, so each must cope with
  // missing values; hence the optional chaining on latestFailedCall. Tests compare the titles in
  // this order.
  const candidates: (AfterActionCause & { applies: boolean })[] = [
    {
      applies: worldModel.followThroughExhausted > 0,
      severity: 'warning',
      title: 'World-model goals left unmet',
      detail: `Follow-through ended with unmet goals ${worldModel.followThroughExhausted} time(s). The remaining goals are visible in Plans & goals with the evidence of what was still failing.`,
    },
    {
      applies: counts.emptyAssistantTurns > 0,
      severity: 'warning',
      title: 'Invisible assistant turns',
      detail: `${counts.emptyAssistantTurns} assistant turn(s) saved no visible text. If those turns only emitted reasoning or tool calls, the chat can look idle even while Oskavel is working.`,
    },
    {
      applies: counts.toolRequestTurns > LONG_TOOL_LOOP,
      severity: 'warning',
      title: 'Long tool loop',
      detail: `${counts.toolRequestTurns} assistant turn(s) requested tools. A long read/edit/build loop can feel like a second prompt is needed before a human-readable wrap-up appears.`,
    },
    {
      applies: counts.toolErrors > 0,
      severity: 'error',
      title: 'Tool failures',
      detail: `${counts.toolErrors} tool call(s) ended in error. Most recent: ${latestFailedCall?.name || 'unknown'} - ${preview(latestFailedCall?.error)}`,
    },
    {
      applies: counts.chatErrors > 0,
      severity: 'error',
      title: 'Chat orchestration errors',
      detail: `${counts.chatErrors} chat error event(s) were recorded in this conversation.`,
    },
    {
      applies: proof.gateWaived > 0,
      severity: 'warning',
      title: 'Proof gate waived',
      detail: `${proof.gateWaived} waiver event(s) were recorded. The contract was closed by explicit user waiver instead of fresh verification.`,
    },
    {
      applies: proof.activeContracts.length > 0,
      severity: 'info',
      title: 'Active change contract',
      detail: `${proof.activeContracts.length} active contract(s) still require proof before a trusted completion.`,
    },
    {
      applies: openCorrelations > 0,
      severity: 'warning',
      title: 'Possibly unfinished model request',
      detail: `${openCorrelations} correlation id(s) have more model.request.started events than terminal events. That can indicate an in-flight stream, an interrupted stream, or a missing terminal event.`,
    },
    {
      applies: counts.approvals > 0,
      severity: 'info',
      title: 'Approval gates were involved',
      detail: `${counts.approvals} approval/denial event(s) were recorded. Policy or modal decisions may explain pauses between model action and tool execution.`,
    },
  ];
  // Taking applies out here keeps the helper flag from reaching the callers, who expect plain
  // causes.
  const causes = candidates.filter(({ applies }) => applies).map(({ applies: _, ...cause }) => cause);
  // NO_CAUSE is one shared object, so callers should treat the result as read-only.
  return causes.length > 0 ? causes : [NO_CAUSE];
}
