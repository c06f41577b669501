// The commands that take more than one call of a store.

import packageJson from '../../../package.json';
import { useChatStore } from '../chat';
import { useUiStore } from '../layout';
import { request, requestOrToast } from '../request';
import { useSessionsStore } from '../sessions';

export async function startNewTask(): Promise<void> {
  useUiStore.getState().closeProjectView();
  useUiStore.getState().closeCustomize();
  // Clears the search and the project filter too, so the list is back on recent tasks before the
  // new one is created.
  useSessionsStore.getState().setView({ tab: 'recent', query: '', projectId: undefined });
  await useChatStore.getState().createConversation();
}

/** The files go to the task that the picker was opened for, whichever is selected when it closes. */
export async function pickAndAttachFiles(): Promise<void> {
  // Read once, before the picker opens, because the selection may change during the wait. Null
  // stands for the new-task screen.
  const { activeConversationId: owner, addAttachments, setAttachmentsProcessing } = useChatStore.getState();
  setAttachmentsProcessing(true, owner);
  const answer = await requestOrToast(window.api.files.openPicker(), 'File picker failed');
  if (answer.success && answer.data.length > 0) addAttachments(answer.data, owner);
  // Also reached after a failed or empty pick; otherwise the owner would stay marked as
  // processing.
  setAttachmentsProcessing(false, owner);
}

/**
 * Throws on failure where the picker shows a toast, so the caller has to report it.
 */
export async function openInEditor(): Promise<void> {
  const conversationId = useChatStore.getState().activeConversationId ?? undefined;
  const answer = await request(window.api.files.openInVSCode({ conversationId }));
  if (!answer.success) throw new Error(answer.error || 'Could not open VS Code');
}

/**
 * `bugs` may be a plain address or an object with a `url`, and both fields may be absent, so the
 * type admits each form.
 */
const project: { name: string; homepage?: string; bugs?: string | { url?: string } } = packageJson;

export const openHomePage = () => openProjectPage(project.homepage);
export const openIssuePage = () => openProjectPage(typeof project.bugs === 'string' ? project.bugs : project.bugs?.url);

async function openProjectPage(url: string | undefined): Promise<void> {
  // Without an address nothing is requested, and the undefined answer falls through to the general
  // error below.
  const answer = url ? await request(window.api.artifact.openExternal(url)) : undefined;
  if (!answer?.success) throw new Error(answer?.error || 'Could not open the project page');
}
