// What the selected task draws on. The sources panel and the environment panel both list it.

import { useEffect, useState } from 'react';
import { cutText, type RepoLink } from '#bridge';
import { toast, useChatStore, useMcpStore, useMemoryStore, useSkillsStore, useUiStore } from '#ui/state';
import { github } from '../github/github';

export interface SourceItem {
  /** The kind, a colon and a key. */
  id: string;
  kind: 'file' | 'skill' | 'memory' | 'mcp' | 'github';
  title: string;
  subtitle?: string;
  /** Absent when the source cannot be dropped from here. */
  onRemove?(): void;
}

export type SourceGroups = Record<'files' | 'skills' | 'memory' | 'mcp' | 'github', SourceItem[]>;

const MEMORY_TITLE_CHARS = 60;

export function useSources(): { sources: SourceItem[]; groups: SourceGroups } {
  const groups = {
    files: useFiles(),
    skills: useSkills(),
    memory: useMemories(),
    mcp: useServers(),
    github: useRepository(),
  };
  return { sources: Object.values(groups).flat(), groups };
}

function useFiles(): SourceItem[] {
  return useChatStore((chat) => chat.pendingAttachments).map(({ name, size }, index) => ({
    id: `file:${index}:${name}`,
    kind: 'file',
    title: name,
    subtitle: `${(size / 1024).toFixed(1)} KB`,
    onRemove: () => useChatStore.getState().removeAttachment(index),
  }));
}

function useSkills(): SourceItem[] {
  const { skills, activeSkillIds, toggleSkill } = useSkillsStore();
  return activeSkillIds
    .flatMap((id) => skills.find((skill) => skill.id === id) ?? [])
    .map(({ id, name, description }) => ({
      id: `skill:${id}`,
      kind: 'skill',
      title: name,
      subtitle: description,
      onRemove: () => toggleSkill(id),
    }));
}

function useMemories(): SourceItem[] {
  const taskId = useChatStore((chat) => chat.activeConversationId);
  const { memories, pinnedByConversation, toggleMemoryPin } = useMemoryStore();
  if (!taskId) return [];
  return (pinnedByConversation[taskId] ?? [])
    .flatMap((id) => memories.find((memory) => memory.id === id) ?? [])
    .map(({ id, content }) => ({
      id: `memory:${id}`,
      kind: 'memory',
      title: cutText(content, MEMORY_TITLE_CHARS).trim() + (content.length > MEMORY_TITLE_CHARS ? '…' : ''),
      onRemove: () => toggleMemoryPin(taskId, id),
    }));
}

function useServers(): SourceItem[] {
  return useMcpStore((mcp) => mcp.servers)
    .filter(({ status }) => status === 'connected')
    .map(({ id, name, transport }) => ({ id: `mcp:${id}`, kind: 'mcp', title: name, subtitle: transport.toUpperCase() }));
}

/** The repository that is linked to the task's project. Call `refreshWorkspaceContext` after linking one. */
function useRepository(): SourceItem[] {
  const taskId = useChatStore((chat) => chat.activeConversationId);
  const projectId = useChatStore((chat) => chat.conversations).find(({ id }) => id === taskId)?.projectId;
  const revision = useUiStore((ui) => ui.workspaceContextRevision);
  const [link, setLink] = useState<RepoLink | null>(null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new revision asks again.
  useEffect(() => {
    if (!projectId) return;
    let current = true;
    void github.getProjectRepo(projectId).then((answer) => current && setLink(answer.success ? answer.data : null));
    return () => {
      current = false;
    };
  }, [projectId, revision]);

  if (!link || link.projectId !== projectId) return [];
  const { fullName, defaultBranch, localPath } = link;
  const subtitle = localPath ? `${defaultBranch} · cloned` : defaultBranch;
  const unlink = async () => {
    const answer = await github.unlinkRepo(link.projectId);
    if (answer.success) setLink((shown) => (shown?.projectId === link.projectId ? null : shown));
    else toast.error(`Unlink failed: ${answer.error}`);
  };
  return [{ id: `github:${fullName}`, kind: 'github', title: fullName, subtitle, onRemove: unlink }];
}
