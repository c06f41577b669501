import { create } from 'zustand';
import type { IpcResult, Project } from '#bridge';
import { useChatStore } from './chat';
import { request } from './request';
import { toast } from './toasts';

/** No action rejects: a refusal is shown as a toast and leaves the list as it was. */
interface ProjectsStore {
  /** Without the archived ones. Only a load puts them in order, so that no row moves under the pointer. */
  projects: Project[];
  activeProjectId: string | null;
  loadProjects(): Promise<void>;
  createProject(name: string, path?: string | null, description?: string | null): Promise<Project | null>;
  /** Answers whether the name was saved. */
  renameProject(id: string, name: string): Promise<boolean>;
  pinProject(id: string, pinned: boolean): Promise<void>;
  archiveProject(id: string): Promise<void>;
  openFolder(id: string): Promise<void>;
  copyPath(id: string): Promise<void>;
  /** Answers whether it was done. The caller loads the list of tasks again. */
  assignConversation(conversationId: string, projectId: string | null): Promise<boolean>;
  /** Creates a task in the project. Answers its id, or null when there is none or it stands outside the project. */
  startTask(projectId: string): Promise<string | null>;
  selectProject(id: string): Promise<void>;
}

export const useProjectsStore = create<ProjectsStore>((set, get) => {
  const edit = (id: string, change: Partial<Project>) =>
    set({ projects: get().projects.map((project) => (project.id === id ? { ...project, ...change } : project)) });

  return {
    projects: [],
    activeProjectId: null,

    async loadProjects() {
      const projects = await ask(window.api.projects.list(), 'Failed to load projects');
      if (projects) set({ projects });
    },

    async createProject(name, path = null, description = null) {
      const project = await ask(window.api.projects.create({ name, path, description }), 'Create project failed');
      if (project) set({ projects: [project, ...get().projects] });
      return project;
    },

    async renameProject(id, name) {
      const saved = await ask(window.api.projects.rename(id, name), 'Rename failed');
      if (saved) edit(id, { name });
      return saved ?? false;
    },

    async pinProject(id, pinned) {
      if (await ask(window.api.projects.setPinned(id, pinned), 'Pin failed')) edit(id, { pinned });
    },

    async archiveProject(id) {
      const saved = await ask(window.api.projects.setArchived(id, true), 'Archive failed');
      if (saved) set({ projects: get().projects.filter((project) => project.id !== id) });
    },

    async openFolder(id) {
      await ask(window.api.projects.openFolder(id), 'Open folder failed');
    },

    async copyPath(id) {
      if (await ask(window.api.projects.copyPath(id), 'Copy failed')) toast.success('Path copied');
    },

    async assignConversation(conversationId, projectId) {
      const answer = await request(window.api.projects.assignConversation(conversationId, projectId));
      // The reason alone would not tell the user that the task works in another folder than they think.
      if (!answer.success) toast.error(answer.error ? `Assign failed: ${answer.error}` : 'Assign failed');
      return answer.success;
    },

    async startTask(projectId) {
      const { createConversation, loadConversations } = useChatStore.getState();
      const id = await createConversation();
      if (!id || !(await get().assignConversation(id, projectId))) return null;
      await loadConversations();
      return id;
    },

    async selectProject(id) {
      const project = await ask(window.api.projects.select(id), 'Select failed');
      if (!project) return;
      edit(id, project);
      set({ activeProjectId: id });
    },
  };
});

async function ask<Data>(sent: Promise<IpcResult<Data>>, fallback: string): Promise<Data | null> {
  const answer = await request(sent);
  if (answer.success) return answer.data;
  toast.error(answer.error || fallback);
  return null;
}
