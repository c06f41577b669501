import type { TurnRuntime } from '#services/turns';

type AgentWorkWait<Value> =
  | { disposition: 'completed'; value: Value }
  /** The work goes on, while the turn hears the user. */
  | { disposition: 'steered'; conversationId: string };

/** Waits for the work, unless the user steers the turn itself first. A steer for a sub-agent ends no wait. */
export async function waitForAgentWork<Value>(
  work: Promise<Value>,
  turn: TurnRuntime | null,
): Promise<AgentWorkWait<Value>> {
  if (turn) {
    // The signal takes the waiter off the turn when the work wins the race.
    const raceOver = new AbortController();
    const woken = turn.waitForWake({ targetAgentRunId: null, signal: raceOver.signal });
    const wake = await Promise.race([work.then(() => null), woken]).finally(() => raceOver.abort());
    if (wake?.reason === 'steer') return { disposition: 'steered', conversationId: turn.conversationId };
  }
  return { disposition: 'completed', value: await work };
}
