// The commands that the composer answers itself. Any other is looked up among the stored ones.

import {
  type DraftOwner,
  draftOf,
  request,
  toast,
  useChatStore,
  useLoopsStore,
  usePlanStore,
  useSettingsStore,
  useSlashCommandsStore,
  useUiStore,
} from '#ui/state';
import { parseLoopCommand } from './loop-command';

const NO_TASK = 'No active conversation.';

/**
 * The getter itself, not a snapshot: each chat() reads the state of that moment, which matters
 * after an await.
 */
const chat = useChatStore.getState;

/** Answers whether the text may be cleared: only a built-in command that has worked is done with it. */
export async function handleSlashCommand(text: string, onSend: (prompt: string) => void): Promise<boolean> {
  // "/Loop 5m Run tests" splits into the word "/loop" and the rest "5m Run tests". Only the
  // command is put in lower case; its arguments keep their spelling.
  const [typed = ''] = text.split(/\s/, 1);
  const word = typed.toLowerCase();
  const rest = text.slice(typed.length).trim();
  const taskId = chat().activeConversationId;

  switch (word) {
    case '/compact':
      return taskId ? compact(taskId) : failed(NO_TASK);
    case '/fork':
      return taskId ? fork(taskId) : failed(NO_TASK);
    case '/plan':
      return taskId ? plan(taskId) : failed(NO_TASK);
    case '/loop':
      // Unlike the commands above, a loop can start without an open task, so the missing id is
      // passed on.
      return loop(taskId, rest);
    case '/models':
      useUiStore.getState().openSettings('models');
      return true;
    case '/fast':
      toast.info('Fast mode is not yet wired to a provider in Oskavel.');
      return true;
    case '/clear':
      chat().clearVisibleMessages();
      toast.info('Cleared visible messages.');
      return true;
    default:
      // Answers false even when the prompt was sent, since onSend deals with the draft itself and
      // a text that was not sent must stay.
      await sendStored(taskId, word, rest, onSend);
      return false;
  }
}

async function compact(taskId: string): Promise<boolean> {
  toast.info('Compacting conversation…');
  const answer = await request(window.api.conversation.compact(taskId));
  if (!answer.success) return failed(answer.error || 'Compact failed');
  // The messages on screen predate the compaction, so they are read again before success is
  // announced.
  await chat().reloadMessages(taskId);
  return succeeded('Conversation compacted.');
}

async function fork(taskId: string): Promise<boolean> {
  const answer = await request(window.api.conversation.fork(taskId));
  if (!answer.success) return failed(answer.error || 'Fork failed');
  await openNewTask(answer.data.conversationId, taskId);
  return succeeded('Forked conversation.');
}

async function plan(taskId: string): Promise<boolean> {
  const isOn = await usePlanStore.getState().enterPlanMode(taskId);
  return isOn ? succeeded('Plan mode is on. Mutating tools are blocked.') : failed('Failed to enter plan mode.');
}

async function loop(taskId: DraftOwner, rest: string): Promise<boolean> {
  if (!useSettingsStore.getState().settings.loopsEnabled) {
    return failed('Loops are off. Enable them in Settings → Loops.');
  }
  // The error is split off, so that what remains can be passed on as the loop's input.
  const { error, ...input } = parseLoopCommand(rest);
  if (error) return failed(error);
  const created = await useLoopsStore.getState().create({ ...input, conversationId: taskId ?? undefined });
  // No notice is given here, and the typed command stays in the input.
  if (!created) return false;
  // A loop started without a task, or placed in another one, comes back with a different
  // conversation id, and that task is then opened.
  if (created.conversationId !== taskId) await openNewTask(created.conversationId, taskId);
  return succeeded(`Loop started (${input.mode.replace('_', '-')}).`);
}

/**
 * Looking up the command takes time, during which the user may type or change tasks. The draft's
 * text is therefore noted first and compared afterwards, and the prompt goes out only if both task
 * and text are the same.
 */
async function sendStored(taskId: DraftOwner, word: string, rest: string, onSend: (prompt: string) => void) {
  const { text } = draftOf(taskId);
  // Stored commands are looked up by name without the slash.
  const command = await useSlashCommandsStore.getState().resolve(word.slice(1), rest);
  // The back end understands this prefix itself.
  const prompt = command?.prompt ?? (word === '/research' ? text.trim() : undefined);
  if (prompt === undefined) return toast.error(`Unknown slash command: ${word}`);
  // A prompt goes to the open task, and takes all that its draft holds by then.
  if (chat().activeConversationId === taskId && draftOf(taskId).text === text) onSend(prompt);
  else toast.warning(`${word} was not sent, because the task or the text changed meanwhile.`);
}

/** A user who has moved on is not pulled away. */
async function openNewTask(id: string, startedFrom: DraftOwner): Promise<void> {
  // The list is loaded before the new task is selected. The active task is checked after that
  // wait, because the user can leave during it.
  await chat().loadConversations();
  if (chat().activeConversationId === startedFrom) await chat().selectConversation(id);
}

/**
 * The literal return types let a command end with its notice and its answer in one expression.
 */
function succeeded(notice: string): true {
  toast.success(notice);
  return true;
}

function failed(notice: string): false {
  toast.error(notice);
  return false;
}
