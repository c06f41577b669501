// The completions of one strategy call, and what they may spend. Tokens are known only when a completion has ended,
// so they can end above their ceiling by one step. Time is the sum of the steps' own, and cuts a step short.

import { MAX_TIMER_MS } from '#services/base';
import { chatOnce } from '#services/providers';
import { estimateTokens } from '#services/turns';
import type { OrchestrationConfig } from '../identities/config';

export interface StrategyStep {
  output: string;
  /** Of prompt and reply. */
  tokensEst: number;
  wallMs: number;
}

export class Budget {
  tokensSpent = 0;
  wallMsSpent = 0;
  /** The first ceiling that was passed. */
  breachReason: string | null = null;

  constructor(
    private readonly ceilings: Pick<OrchestrationConfig, 'maxTokensPerRun' | 'maxWallclockMs'>,
    readonly signal: AbortSignal,
  ) {}

  get breached(): boolean {
    return this.breachReason !== null;
  }

  get breachNote(): string | undefined {
    if (!this.breached) return undefined;
    const spent = `${this.tokensSpent} tokens / ${Math.round(this.wallMsSpent / 1000)}s of active time`;
    return `Orchestrated run stopped: ${this.breachReason}. Spent ${spent}. Raise the ceilings in Settings → Orchestration, or scope the task smaller.`;
  }

  /** One completion. Null when the budget was breached before it, or its time ran out meanwhile. */
  async ask(prompt: string, modelId: string): Promise<StrategyStep | null> {
    if (this.breached) return null;
    const { maxWallclockMs } = this.ceilings;
    const breachAfterMs = maxWallclockMs > 0 ? Math.floor(maxWallclockMs - this.wallMsSpent) + 1 : Infinity;
    const timeUp = new AbortController();
    const timer = setTimeout(() => timeUp.abort(), Math.min(breachAfterMs, MAX_TIMER_MS));
    const signal = AbortSignal.any([this.signal, timeUp.signal]);
    const startedAt = Date.now();
    try {
      const { content: output } = await chatOnce([{ role: 'user', content: prompt }], modelId, signal);
      const tokensEst = estimateTokens(prompt.length) + estimateTokens(output.length);
      const wallMs = Math.max(0, Date.now() - startedAt);
      this.recordSpend(tokensEst, wallMs);
      return { output, tokensEst, wallMs };
    } catch (error) {
      if (!timeUp.signal.aborted) throw error;
      // A timer can fire a little before the clock says so.
      this.recordSpend(0, Math.max(breachAfterMs, Date.now() - startedAt));
      return null;
    } finally {
      clearTimeout(timer);
    }
  }

  private recordSpend(tokens: number, wallMs: number): void {
    const { maxTokensPerRun, maxWallclockMs } = this.ceilings;
    this.tokensSpent += tokens;
    this.wallMsSpent += wallMs;
    if (maxTokensPerRun > 0 && this.tokensSpent > maxTokensPerRun) {
      this.breachReason = `token budget exceeded: ${this.tokensSpent} > ${maxTokensPerRun}`;
    } else if (maxWallclockMs > 0 && this.wallMsSpent > maxWallclockMs) {
      this.breachReason = `wall-clock budget exceeded: ${this.wallMsSpent}ms > ${maxWallclockMs}ms`;
    }
  }
}
