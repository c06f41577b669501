/*
 * Tells the interface which phase a task is in, and derives that phase from the tool about to be
 * used.
 */
import { type ChatPhase, chat, type ToolDescriptor, type ToolRisk } from '#bridge';
import { emitChatEvent } from '#services/conversations';

const VERIFICATION_TOOLS = ['verify_workspace', 'frontend_qa'];
const ACTING_RISKS: ToolRisk[] = ['write', 'destructive', 'secret'];

export function emitPhase(conversationId: string, phase: ChatPhase): void {
  emitChatEvent(chat.onPhase, { conversationId, phase });
}

/**
 * The id goes before the risks, so a verification tool that writes is still "verifying". Otherwise
 * one acting risk is enough: `read` with `write` gives "acting".
 */
export function inferPhaseFromDescriptor({ id, risks }: ToolDescriptor): ChatPhase {
  if (VERIFICATION_TOOLS.includes(id)) return 'verifying';
  return risks.some((risk) => ACTING_RISKS.includes(risk)) ? 'acting' : 'gathering_context';
}
