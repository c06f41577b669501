// What the selected task draws on. The sources panel and the environment panel both list it.

import { cutText } from '#bridge';
import { useChatStore, useMcpStore, useMemoryStore, useSkillsStore } from '#ui/state';
import { useSelectedTask } from '../environment/task-location';
import { unlinkRepo, useRepoLink } from '../github/repo-link';

export interface SourceItem {
  /** The kind, a colon and a key. */
  id: string;
  /**
   * Also the prefix of `id`, which keeps equal keys of different kinds apart in one flat list.
   */
  kind: 'file' | 'skill' | 'memory' | 'mcp' | 'github';
  title: string;
  subtitle?: string;
  /** Absent when the source cannot be dropped from here. */
  onRemove?(): void;
}

type SourceGroups = Record<'files' | 'skills' | 'memory' | 'mcp' | 'github', SourceItem[]>;

/**
 * Content of exactly 60 units is shown whole; from 61 on it is cut and gets an ellipsis. The cut
 * text is trimmed first, so no space stands before the ellipsis.
 */
const MEMORY_TITLE_CHARS = 60;

/**
 * Calls one hook per kind, unconditionally and in a fixed order, as React requires. The flat list
 * follows the order of the keys below: files, skills, memory, mcp, github.
 */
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
  // The index in the id keeps two attachments of one name apart, as in "file:0:a.txt" and
  // "file:1:a.txt". A size of 1536 bytes reads "1.5 KB".
  return useChatStore((chat) => chat.pendingAttachments).map(({ name, size }, index) => ({
    id: `file:${index}:${name}`,
    kind: 'file',
    title: name,
    subtitle: `${(size / 1024).toFixed(1)} KB`,
    // Attachments are dropped by position, so this handler belongs to the list of the render that
    // made it.
    onRemove: () => useChatStore.getState().removeAttachment(index),
  }));
}

function useSkills(): SourceItem[] {
  const { skills, activeSkillIds, toggleSkill } = useSkillsStore();
  // Keeps the order of the active ids. An id without a loaded skill yields an empty array, which
  // `flatMap` drops.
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
  // Pins belong to a task, so without one there is nothing to list. The return stands after the
  // store hooks, which must run on every render.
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
  // Servers in any other status are left out. These items carry no `onRemove`, so a server cannot
  // be dropped from here.
  return useMcpStore((mcp) => mcp.servers)
    .filter(({ status }) => status === 'connected')
    .map(({ id, name, transport }) => ({
      id: `mcp:${id}`,
      kind: 'mcp',
      title: name,
      subtitle: transport.toUpperCase(),
    }));
}

function useRepository(): SourceItem[] {
  // The hook runs even without a task or project, with undefined, because a hook may not be
  // skipped.
  const link = useRepoLink(useSelectedTask()?.projectId);
  if (!link) return [];
  const { projectId, fullName, defaultBranch, localPath } = link;
  // With a local path, the branch "main" gives "main · cloned"; without one, just "main".
  const subtitle = localPath ? `${defaultBranch} · cloned` : defaultBranch;
  return [
    { id: `github:${fullName}`, kind: 'github', title: fullName, subtitle, onRemove: () => unlinkRepo(projectId) },
  ];
}
