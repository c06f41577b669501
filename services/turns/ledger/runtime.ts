import { randomUUID } from 'node:crypto';
import type { FollowUp, Off, SettledStatus, TurnKind } from '#bridge';

/** How many ended sub-agents are remembered, to tell a late steer from one with a wrong address. */
const SETTLED_AGENT_TARGET_CAP = 64;

/** A sub-agent's run id, or null for the turn's own model. */
export type SteerTarget = string | null;

/** An accepted follow-up that waits for the next model call of its target. */
export interface PendingSteer extends Pick<FollowUp, 'input' | 'targetAgentRunId'> {
  followUpId: string;
}

interface TurnWake {
  turnId: string;
  reason: 'steer' | 'aborted' | 'settled';
  targetAgentRunId: SteerTarget;
  pendingSteerCount: number;
}

export interface NewRuntime {
  conversationId: string;
  correlationId: string;
  kind?: TurnKind;
}

/** The live state of one turn. Aborting it only raises its signal: whoever runs the turn then settles it. */
export class TurnRuntime {
  readonly turnId: string = randomUUID();
  readonly startedAt = Date.now();
  readonly conversationId: string;
  readonly correlationId: string;
  readonly kind: TurnKind;

  #status: 'running' | SettledStatus = 'running';
  #inbox: PendingSteer[] = [];
  readonly #controller = new AbortController();
  readonly #steerableAgents = new Set<string>();
  readonly #settledAgents = new Set<string>();
  /** Each looks whether what it waits for has happened. */
  readonly #waiters = new Set<() => void>();

  constructor({ conversationId, correlationId, kind = 'regular' }: NewRuntime) {
    this.conversationId = conversationId;
    this.correlationId = correlationId;
    this.kind = kind;
  }

  get status(): 'running' | SettledStatus {
    return this.#status;
  }

  get signal(): AbortSignal {
    return this.#controller.signal;
  }

  get pendingSteers(): readonly PendingSteer[] {
    return this.#inbox;
  }

  abort(reason?: unknown): void {
    this.#controller.abort(reason);
    this.#wake();
  }

  /** Lets an outside signal abort the turn, with that signal's reason. */
  linkAbortSignal(signal: AbortSignal): Off {
    const abort = () => this.abort(signal.reason);
    if (signal.aborted) abort();
    else signal.addEventListener('abort', abort, { once: true });
    return () => signal.removeEventListener('abort', abort);
  }

  /** False when the turn was settled before. */
  markSettled(status: SettledStatus): boolean {
    if (this.#status !== 'running') return false;
    this.#status = status;
    this.#wake();
    return true;
  }

  registerSteerableAgent(agentRunId: string): void {
    this.#requireRunning('register an agent on');
    this.#settledAgents.delete(agentRunId);
    this.#steerableAgents.add(agentRunId);
  }

  unregisterSteerableAgent(agentRunId: string): void {
    if (!this.#steerableAgents.delete(agentRunId)) return;
    this.#settledAgents.add(agentRunId);
    const forgotten = [...this.#settledAgents].slice(0, -SETTLED_AGENT_TARGET_CAP);
    for (const id of forgotten) this.#settledAgents.delete(id);
  }

  classifyAgentTarget(agentRunId: string): 'steerable' | 'completed' | 'unknown' {
    if (this.#steerableAgents.has(agentRunId)) return 'steerable';
    return this.#settledAgents.has(agentRunId) ? 'completed' : 'unknown';
  }

  enqueueSteer(steer: PendingSteer): void {
    this.#requireRunning('steer');
    const target = steer.targetAgentRunId;
    if (target !== null && !this.#steerableAgents.has(target)) {
      throw new Error(`turn-runtime: agent target ${target} is not steerable`);
    }
    this.#inbox.push(structuredClone(steer));
    this.#wake();
  }

  /** In the order of their arrival. */
  steersFor(target: SteerTarget): PendingSteer[] {
    return this.#inbox.filter((steer) => steer.targetAgentRunId === target);
  }

  /** For a steer whose end is stored. */
  removeSteer(followUpId: string): void {
    this.#inbox = this.#inbox.filter((steer) => steer.followUpId !== followUpId);
  }

  /**
   * Resolves as soon as a steer waits for the target (for any, when none is given), the turn is settled, or the
   * turn or `signal` is aborted. The steer stays in the inbox.
   */
  waitForWake(options: { targetAgentRunId?: SteerTarget; signal?: AbortSignal } = {}): Promise<TurnWake> {
    const { targetAgentRunId, signal } = options;
    return new Promise((resolve) => {
      const look = () => {
        const cause = this.#wakeCause(targetAgentRunId, signal);
        if (!cause) return;
        this.#waiters.delete(look);
        signal?.removeEventListener('abort', look);
        resolve({ turnId: this.turnId, ...cause, pendingSteerCount: this.#inbox.length });
      };
      this.#waiters.add(look);
      signal?.addEventListener('abort', look);
      look();
    });
  }

  #wakeCause(target?: SteerTarget, signal?: AbortSignal): Pick<TurnWake, 'reason' | 'targetAgentRunId'> | undefined {
    const steer = this.#inbox.find(({ targetAgentRunId }) => target === undefined || targetAgentRunId === target);
    if (steer) return { reason: 'steer', targetAgentRunId: steer.targetAgentRunId };
    if (this.#status !== 'running') return { reason: 'settled', targetAgentRunId: target ?? null };
    if (this.signal.aborted || signal?.aborted) return { reason: 'aborted', targetAgentRunId: target ?? null };
    return undefined;
  }

  #wake(): void {
    for (const look of this.#waiters) look();
  }

  #requireRunning(action: string): void {
    if (this.#status !== 'running') throw new Error(`turn-runtime: cannot ${action} a ${this.#status} turn`);
  }
}
