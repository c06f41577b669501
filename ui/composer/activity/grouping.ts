import type { ToolCallCard } from '#ui/state';

export const MULTI_AGENT_TOOL = 'multi_agent_run';
const GROUP_THRESHOLD = 3;

type Run = [ToolCallCard, ...ToolCallCard[]];

export interface CallGroup {
  kind: 'group';
  id: string;
  items: Run;
}

export type CallEntry = CallGroup | { kind: 'single'; id: string; call: ToolCallCard };

/** Whether the user opened or closed an entry, or a call in a group, by its id. */
export interface Expansions {
  expansions: ReadonlyMap<string, boolean>;
  onExpansionChange(id: string, open: boolean): void;
}

/** Only what went well and needs no second look may be folded away. */
function isGroupable({ status, toolName, risks }: ToolCallCard): boolean {
  return status === 'success' && toolName !== MULTI_AGENT_TOOL && !risks?.includes('destructive');
}

function belongTogether(a: ToolCallCard, b: ToolCallCard): boolean {
  return a.toolName === b.toolName && a.serverId === b.serverId && isGroupable(a) && isGroupable(b);
}

export function groupConsecutiveToolCalls(calls: ToolCallCard[]): CallEntry[] {
  const runs: Run[] = [];
  for (const call of calls) {
    const run = runs.at(-1);
    if (run && belongTogether(run[0], call)) run.push(call);
    else runs.push([call]);
  }
  return runs.flatMap((items): CallEntry[] =>
    items.length >= GROUP_THRESHOLD
      ? [{ kind: 'group', id: `group:${items[0].callId}`, items }]
      : items.map((call) => ({ kind: 'single', id: call.callId, call })),
  );
}
