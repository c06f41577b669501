// The one line of an event's payload that the timeline shows.

import { type EventRecord, type Fields, fitText } from '#bridge';

const MAX_LENGTH = 120;

type Text = string | undefined;

export function eventSubtitle({ type, payload }: Pick<EventRecord, 'type' | 'payload'>): Text {
  const subtitle = describe(type, payload);
  // Several branches of `describe` can yield an empty string, for example `joined` with no parts.
  // It becomes undefined here, so callers have one value to test for.
  return subtitle ? fitText(subtitle, MAX_LENGTH) : undefined;
}

/**
 * The first matching branch wins, so a narrower family must stand before a wider one:
 * `turn.followup` comes before `turn`, whose prefix would match it too. A type that matches no
 * branch gets no subtitle.
 */
function describe(type: string, payload: Fields): Text {
  const { text, number, list } = readerOf(payload);
  // The added dot makes a family match whole segments: `project` matches `project.created` but
  // neither `projects.created` nor the bare `project`.
  const isOf = (...families: string[]) => families.some((family) => type.startsWith(`${family}.`));
  // Without a first part this gives undefined even if a model is known, which lets the
  // `automation` branch fall back to the bare model with `??`.
  const withModel = (first: Text) => first && joined(first, text('model'));

  if (isOf('tool.call')) return text('name') ?? text('toolId');
  if (isOf('model.request')) {
    const model = joined(text('provider'), text('model'));
    const purpose = text('purpose');
    // Provider "p", model "m" and purpose "title" read "p · m (title)"; the purpose "main" is left
    // out.
    return model && purpose && purpose !== 'main' ? `${model} (${purpose})` : model;
  }
  if (isOf('agent.stage')) return withModel(text('role'));
  if (type === 'workspace.changed') {
    return text('action') === 'clear' ? `cleared (was ${text('from') ?? 'unset'})` : (text('to') ?? text('from'));
  }
  if (isOf('worktree')) {
    const place = text('branch') ? `${text('branch')} → ${text('path') ?? '?'}` : text('path');
    // Anything but a literal `true` in `ok`, a missing field included, marks the place as failed.
    return place && (payload.ok === true ? place : `${place} (failed)`);
  }
  if (isOf('automation')) return withModel(text('label')) ?? text('model');
  if (isOf('loop.wakeup')) return text('reason') ?? text('promptPreview');
  if (type === 'settings.updated') return list('changedKeys').join(', ');
  if (isOf('project')) return text('name') ?? text('projectId');
  if (isOf('rag.collection')) return text('name') && joined(text('name'), text('embedderId'));
  if (isOf('rag.model.download')) return text('name') ?? text('embedderId');
  if (isOf('rag.ingest')) return withCount(text('displayName'), number('chunkCount'), (n) => `(${n} chunks)`);
  if (isOf('rag.query', 'rag.rerank')) return withCount(text('queryPreview'), number('fusedCount'), (n) => `→ ${n}`);
  if (isOf('persistence')) return text('reason') ?? text('result');
  if (isOf('conversation')) return withCount(text('seedKind'), number('seedBytes'), (n) => `(${n} bytes)`);
  if (isOf('proof')) return joined(text('id'), text('kind'), text('status'));
  if (isOf('turn.followup')) return describeFollowUp(payload);
  // `||` and not `??`, so that an empty turn id also leads on to the recovery counts.
  if (isOf('turn')) return text('turnId')?.slice(0, 8) || describeRecovery(payload);
}

function describeFollowUp(payload: Fields): Text {
  const { text, number, list } = readerOf(payload);
  const disposition = text('disposition');
  const id = text('followUpId');
  if (id) return joined(disposition, id.slice(0, 8));
  // An explicit count of 0 is kept and reads "0 items", while an empty or missing id list counts
  // as no number and leaves the disposition alone. Two ids without a count or disposition read
  // "updated · 2 items".
  const count = number('count') ?? (list('followUpIds').length || undefined);
  return count === undefined ? disposition : `${disposition ?? 'updated'} · ${count} item${count === 1 ? '' : 's'}`;
}

function describeRecovery(payload: Fields): Text {
  const [turns, followUps] = ['recoveredTurns', 'recoveredFollowUps'].map(readerOf(payload).number);
  // One of the two counts is enough and the other then reads 0, as in "2 turns · 0 follow-ups".
  if (turns !== undefined || followUps !== undefined) return `${turns ?? 0} turns · ${followUps ?? 0} follow-ups`;
}

/** A field of another kind counts as absent. */
function readerOf(payload: Fields) {
  return {
    text: (name: string) => (typeof payload[name] === 'string' ? payload[name] : undefined),
    number: (name: string) => (typeof payload[name] === 'number' ? payload[name] : undefined),
    list: (name: string): unknown[] => (Array.isArray(payload[name]) ? payload[name] : []),
  };
}

function joined(...parts: Text[]): string {
  return parts.filter(Boolean).join(' · ');
}

/**
 * A count without a name shows nothing, and a name without a count stands alone. Zero is a real
 * count: "notes (0 chunks)".
 */
function withCount(name: Text, count: number | undefined, worded: (count: number) => string): Text {
  return name && count !== undefined ? `${name} ${worded(count)}` : name;
}
