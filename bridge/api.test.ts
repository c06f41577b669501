/*
 * Checks how createApi hands pushed events to listeners: subscriptions stay independent, a task
 * hears only its own events, and a group can be silenced at once. Each test builds a fresh api
 * over a fake host, then plays the back end by calling `deliver`.
 */
import { expect, test, vi } from 'vitest';
import { createApi } from './api';

const newApi = () => createApi({ platform: 'linux', send: vi.fn(), getPathForFile: () => '' });

test('each subscription is a listener of its own, and one that throws costs the others nothing', () => {
  const { api, deliver } = newApi();
  const callback = vi.fn();
  api.window.onMaximizedChanged(() => {
    throw new Error('broken view');
  });
  const offFirst = api.window.onMaximizedChanged(callback);
  api.window.onMaximizedChanged(callback);

  deliver('window:maximizedChanged', true);
  offFirst();
  // The second call must remove nothing, or the other subscription of the same callback would go
  // too and `false` would reach nobody.
  offFirst();
  deliver('window:maximizedChanged', false);
  expect(callback.mock.calls).toEqual([[true], [true], [false]]);
});

test('subscribe hears its own task only', () => {
  const { api, deliver } = newApi();
  const onDone = vi.fn();
  const off = api.chat.subscribe('a', { onDone });

  // Only the exact id "a" passes; a payload without an id, or no payload at all, is ignored rather
  // than thrown on.
  for (const payload of [{ conversationId: 'a' }, { conversationId: 'A' }, {}, undefined])
    deliver('chat:done', payload);
  deliver('chat:chunk', { conversationId: 'a' });
  off();
  deliver('chat:done', { conversationId: 'a' });
  expect(onDone.mock.calls).toEqual([[{ conversationId: 'a' }]]);
});

test('offAll silences the channels of its group, whoever listens, and no others', () => {
  const { api, deliver } = newApi();
  const [silenced, kept] = [vi.fn(), vi.fn()];
  api.chat.subscribe('a', { onChunk: silenced });
  api.chat.onPhase(silenced);
  api.chat.onAsyncEvent(kept);
  api.session.onChapterMarked(kept);
  api.terminal.onData(kept);

  api.chat.offAll();
  // The third channel lacks the "chat:" prefix and the fourth belongs to the session group, so
  // both survive, as does the terminal's: three calls.
  for (const channel of ['chat:chunk', 'chat:phase', 'async-event:received', 'chat:chapter-marked', 'terminal:data']) {
    deliver(channel, { conversationId: 'a' });
  }
  expect([silenced.mock.calls.length, kept.mock.calls.length]).toEqual([0, 3]);
});
