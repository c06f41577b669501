/*
 * Checks the exact strings that the settings views get for byte counts, ages and event payloads,
 * with cases picked at unit borders and at missing, empty or mistyped fields.
 */
import { expect, test } from 'vitest';
import type { EventType, Fields } from '#bridge';
import { eventSubtitle } from './activity/event-subtitle';
import { formatAge } from './policies/policy-text';
import { formatBytes } from './storage/format-bytes';

test('figures are rounded within their unit', () => {
  // 1_048_575 bytes is one short of a megabyte. The unit is chosen before the rounding, so it
  // reads 1024.0 KB and not 1.0 MB.
  expect([null, 0, 1023, 1024, 1_048_575, 1_048_576, 2 ** 30].map(formatBytes).join()).toBe(
    '—,0 B,1023 B,1.0 KB,1024.0 KB,1.0 MB,1.00 GB',
  );
  // A time that lies ahead counts as today, and a part of a month is dropped: 59 days is still 1
  // month.
  expect([-1, 1, 29, 59, 365].map((days) => formatAge(0, days * 86_400_000)).join()).toBe(
    'today,1 day ago,29 days ago,1 month ago,12 months ago',
  );
});

// An empty name gives no subtitle, but a name that is no string falls back to toolId.
test.each<[EventType, Fields, string | undefined]>([
  ['tool.call.failed', { name: 7, toolId: 'grep' }, 'grep'],
  ['tool.call.failed', { name: '', toolId: 'grep' }, undefined],
  ['tool.call.failed', { name: 'x'.repeat(130) }, `${'x'.repeat(119)}…`],
  ['model.request.started', { provider: 'p', model: 'm', purpose: 'title' }, 'p · m (title)'],
  ['model.request.started', { purpose: 'title' }, undefined],
  ['agent.stage.started', { model: 'm' }, undefined],
  ['automation.failed', { model: 'm' }, 'm'],
  ['workspace.changed', { action: 'clear' }, 'cleared (was unset)'],
  ['worktree.created', { branch: 'fix' }, 'fix → ? (failed)'],
  ['rag.ingest.completed', { displayName: 'a.md', chunkCount: 0 }, 'a.md (0 chunks)'],
  ['turn.followup.reordered', { followUpIds: ['a', 'b', 'c'] }, 'updated · 3 items'],
  ['turn.followup.queued', { followUpId: '123456789', disposition: 'queued' }, 'queued · 12345678'],
  ['turn.recovered', { recoveredFollowUps: 2 }, '0 turns · 2 follow-ups'],
  ['loop.iteration', { reason: 'any' }, undefined],
])('the subtitle of %s with %j', (type, payload, expected) => {
  expect(eventSubtitle({ type, payload })).toBe(expected);
});
