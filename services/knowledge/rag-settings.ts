import { readSetting } from '#services/settings';

/** The `rag` record of the settings. A number that cannot be used gives way to its default. */
export function readRagSettings() {
  const stored = readSetting('rag');
  function whole(name: string, least: number, fallback: number): number {
    const value = stored[name];
    return typeof value === 'number' && value >= least ? Math.floor(value) : fallback;
  }
  return {
    autoRagInConversations: stored.autoRagInConversations !== false,
    chunkSize: whole('chunkSize', 1, 800),
    chunkOverlap: whole('chunkOverlap', 0, 100),
    lexK: whole('lexK', 0, 30),
    vecK: whole('vecK', 0, 30),
    fusedTopN: whole('fusedTopN', 1, 8),
  };
}
