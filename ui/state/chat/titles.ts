/*
 * Titles a task in two passes through one compare-then-write step: first the start of the prompt,
 * cut to length, then, if the setting allows, a generated title. The second pass expects the title
 * the first one wrote, so a rename made while the model was working is kept.
 */
import { cutText, UNTITLED_CONVERSATION, withoutPlanPreamble } from '#bridge';
import { request } from '../request';
import { useSettingsStore } from '../settings';

const PROVISIONAL_TITLE_CHARS = 40;

/** Names an untitled task after its prompt, and then lets a model do better. Any other title is left alone. */
export async function giveFirstTitle(taskId: string, content: string, onRenamed: () => Promise<void>): Promise<void> {
  async function replaceTitle(expected: string, title: string): Promise<boolean> {
    const task = await request(window.api.conversation.get(taskId));
    if (!task.success || task.data.title !== expected) return false;
    const { success } = await request(window.api.conversation.updateTitle(taskId, title));
    if (success) await onRenamed();
    return success;
  }

  const prompt = withoutPlanPreamble(content);
  const provisional = cutText(prompt, PROVISIONAL_TITLE_CHARS);
  // A blank prompt, or a task that already has another title, ends it here, before a model is
  // asked.
  if (!provisional.trim() || !(await replaceTitle(UNTITLED_CONVERSATION, provisional))) return;
  if (!useSettingsStore.getState().settings.aiGeneratedTitles) return;
  const generated = await request(window.api.chat.generateTitle(prompt));
  if (generated.success && generated.data.trim()) await replaceTitle(provisional, generated.data.trim());
}
