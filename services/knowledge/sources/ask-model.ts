// Every model call of research passes here, so that each can be stopped and is found in the audit of its turn.

import type { Fields } from '#bridge';
import { isRecord, parseJson } from '#services/base';
import { type ApiMessage, chatOnce, getClientForProvider, getProviderForModel } from '#services/providers';
import { readDeepResearchSettings } from './settings';

const DEFAULT_RESEARCH_MODEL = 'deepseek-v4-flash';

type Step = 'classifier' | 'planner' | 'claims' | 'opposition' | 'synthesizer';

export interface ResearchContext {
  conversationId: string;
  correlationId?: string;
  /** Stands in for the default model when that has no key. */
  taskModel?: string;
  signal: AbortSignal;
}

export async function askModel(
  step: Step,
  instructions: string,
  prompt: string,
  { conversationId, correlationId, taskModel, signal }: ResearchContext,
): Promise<string> {
  signal.throwIfAborted();
  const messages: ApiMessage[] = [
    { role: 'system', content: instructions },
    { role: 'user', content: prompt },
  ];
  const audit = { conversationId, correlationId, role: `research-${step}`, purpose: 'other' as const };
  return (await chatOnce(messages, modelFor(step, taskModel), signal, audit)).content;
}

/** The JSON object of a reply, which models like to wrap in prose or in a code fence. */
export function jsonObjectIn(reply: string): Fields | undefined {
  const parsed = parseJson(reply.slice(reply.indexOf('{'), reply.lastIndexOf('}') + 1));
  return isRecord(parsed) ? parsed : undefined;
}

function modelFor(step: Step, taskModel = DEFAULT_RESEARCH_MODEL): string {
  const { classifierModel, synthesizerModel } = readDeepResearchSettings();
  const chosen = step === 'synthesizer' ? synthesizerModel : classifierModel;
  return chosen ?? (hasKeyFor(DEFAULT_RESEARCH_MODEL) ? DEFAULT_RESEARCH_MODEL : taskModel);
}

function hasKeyFor(model: string): boolean {
  try {
    getClientForProvider(getProviderForModel(model));
    return true;
  } catch {
    return false;
  }
}
