/*
 * Plays one quick research run from planning to the saved report against a scripted model and
 * internet, then checks that the signal shared by all its stages has no abort listener left.
 */
import { getEventListeners } from 'node:events';
import { expect, test } from 'vitest';
import { patchSettings } from '#services/settings';
import { useInternet } from '#tests/internet';
import { useLibrary } from '#tests/library';
import { useProvider } from '#tests/provider';
import { playResearch } from '#tests/research';
import { runStages } from './stages';

useLibrary();
const provider = useProvider();
const internet = useInternet();

test('searches, pages that fail or not, embeddings and model calls leave no listener on the signal', async () => {
  patchSettings({ deepResearch: { providerCascade: ['wikipedia'] } });
  playResearch(provider, internet);
  const { signal } = new AbortController();
  const context = { conversationId: 'task', taskModel: provider.model, signal };
  const findings = await runStages({ question: 'How long?', depth: 'quick', startedAt: 0 }, context, () => {});
  expect(findings).toMatchObject({ sourceCount: 4, disputedCount: 1 });
  // Polled, because a listener may be taken off shortly after the findings are there.
  await expect.poll(() => getEventListeners(signal, 'abort')).toEqual([]);
});
