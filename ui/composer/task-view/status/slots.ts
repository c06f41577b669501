/*
 * Turns the status facts into chips, with one function for each slot that a status line can name.
 * StatusLine looks the function up by slot, hides the slot on null, and otherwise fills the slot's
 * format from the chip's values. The functions run during rendering as ordinary calls, not
 * components, so they reach the stores through getState and must not use hooks.
 */
import type { StatusLineSlot } from '#bridge';
import { formatCount, type Tone } from '#ui/kit';
import { useUiStore } from '#ui/state';
import type { StatusFacts } from './use-status-facts';

export interface Chip {
  /** For the placeholders of the slot's format. */
  values: Record<string, string | number | undefined>;
  /**
   * Shown on hover whatever the format says, so the full figures stay available when the label is
   * short.
   */
  tooltip: string;
  tone?: Tone;
  onClick?(): void;
}

/** Each answers null when it has nothing to show. */
export const SLOTS: Record<StatusLineSlot, (facts: StatusFacts) => Chip | null> = {
  model({ model }) {
    if (!model) return null;
    const { name, tier, id } = model;
    return { values: { name, tier, id }, tooltip: `Active model: ${name}${tier ? ` (${tier})` : ''}` };
  },

  context({ model, spent }) {
    // An unknown model or window size counts as 0 and hides the chip, which also avoids dividing
    // by zero.
    const window = model?.contextWindow ?? 0;
    if (window <= 0) return null;
    // The spent figure is an estimate and can exceed the window, hence the cap: 150,000 of 200,000
    // gives 75, and 210,000 gives 100 rather than 105.
    const percent = Math.min(100, Math.round((spent * 100) / window));
    return {
      values: { percent, spent, window },
      tooltip: `${spent.toLocaleString()} tokens of ~${window.toLocaleString()} window (${percent}%)`,
      tone: contextTone(percent),
    };
  },

  workflow({ workflow }) {
    if (!workflow) return null;
    const { name, runId } = workflow;
    return {
      values: { label: name, runId: runId.slice(0, 8) },
      tooltip: `Workflow ${name} running (${runId})`,
      tone: 'accent',
      onClick: useUiStore.getState().openWorkflowPalette,
    };
  },

  branch: ({ branch }) => (branch ? { values: { name: branch }, tooltip: `Current git branch: ${branch}` } : null),

  wakeups({ wakeups: count }) {
    // Covers both zero and the undefined that stands until the first poll has answered.
    if (!count) return null;
    return { values: counted(count), tooltip: `${count} pending scheduled wake-up(s)`, tone: 'warning' };
  },

  loops({ loops }) {
    if (loops.length === 0) return null;
    // The list is not empty here, which matters because Math.max without arguments is -Infinity.
    // Loops at iterations 2, 5 and 3 give 5.
    const iter = Math.max(...loops.map((loop) => loop.iteration));
    return {
      values: { ...counted(loops.length), iter },
      tooltip: `${loops.length} running loop(s), lead iteration ${iter}`,
      tone: 'warning',
    };
  },

  tokens({ spent }) {
    // The same text goes out under two names, so a format may use either: 1,234 tokens give 1.2.
    const kilo = (spent / 1000).toFixed(1);
    return spent > 0 ? { values: { spent, kilo, k: kilo }, tooltip: `~${spent} tokens this session` } : null;
  },

  rag({ collections: count }) {
    return count > 0 ? { values: counted(count), tooltip: `${count} RAG collection(s) available`, tone: 'info' } : null;
  },

  snip({ savedToday }) {
    if (!savedToday) return null;
    return {
      values: { saved: formatCount(savedToday) },
      tooltip: `${savedToday} tokens saved by snip today — click to open Snip dashboard`,
      tone: 'success',
      onClick: () => useUiStore.getState().openSettings('snip'),
    };
  },
};

/**
 * Works on the rounded percentage, so 89.5% has already become 90 and shows as an error.
 */
function contextTone(percent: number): Tone | undefined {
  if (percent >= 90) return 'error';
  return percent >= 70 ? 'warning' : undefined;
}

/**
 * Lets a format build its own plural, as in "{count} loop{plural}": 1 loop, 2 loops.
 */
function counted(count: number) {
  return { count, plural: count === 1 ? '' : 's' };
}
