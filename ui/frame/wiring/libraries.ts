// The lists that several views share: connectors, skills, memories, document collections and workflow runs.

import type { Off } from '#bridge';
import {
  request,
  useChatStore,
  useMcpStore,
  useMemoryStore,
  useRagStore,
  useSkillsStore,
  useWorkflowsStore,
} from '#ui/state';

export function wireMcp(): Off[] {
  const { mcp } = window.api;
  const store = useMcpStore.getState();
  void store.loadServers();
  return [
    mcp.onStatusChanged(store.updateServerStatus),
    mcp.onAuthStatusChanged(store.updateAuthStatus),
    mcp.onElicitationChanged(store.updateElicitation),
    mcp.onResourceChanged(() => {
      for (const serverId of Object.keys(useMcpStore.getState().inventories)) void store.loadInventory(serverId);
    }),
  ];
}

export function wireSkills(): Off[] {
  const { loadSkills, setSkillsFromEvent } = useSkillsStore.getState();
  void loadSkills();
  return [window.api.skills.onChanged(setSkillsFromEvent)];
}

export function wireMemory(): Off[] {
  const { loadMemories, receiveMemory } = useMemoryStore.getState();
  void loadMemories();
  return [window.api.memory.onAdded(receiveMemory)];
}

export function wireDocuments(): Off[] {
  const { collection, document } = window.api.rag;
  // For the status line. The user has not asked for them, so a failure is no news: the library's page reports it.
  void request(collection.list()).then(
    (listed) => listed.success && useRagStore.setState({ collections: listed.data }),
  );
  return [
    document.onProgress(useChatStore.getState()._updateRagAttachmentProgress),
    document.onProgress(useRagStore.getState().applyProgress),
  ];
}

export function wireWorkflows(): Off[] {
  return [window.api.workflows.onProgress(useWorkflowsStore.getState().applyProgress)];
}
