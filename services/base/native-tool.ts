import type { Fields, ToolDescriptor } from '#bridge';

export interface ToolCallContext {
  conversationId?: string;
  workspacePath?: string;
  model?: string;
  /** Fires when the turn is stopped. */
  signal?: AbortSignal;
  callId?: string;
  correlationId?: string;
}

/** A bare text is a failure when it begins with "Error:", and so is anything thrown. */
export type ToolAnswer = string | { result: string; status: 'done' | 'error' | 'denied' };

/** Receives arguments that were checked against the descriptor's `inputSchema`. */
export type NativeToolHandler = (args: Fields, context: ToolCallContext) => Promise<ToolAnswer>;

/** A tool as its domain exports it. Registration fills in what the descriptor leaves out. */
export interface NativeTool {
  descriptor: Omit<ToolDescriptor, 'mutates' | 'lazy' | 'tags'> & Partial<Pick<ToolDescriptor, 'mutates' | 'lazy'>>;
  handler: NativeToolHandler;
}

type ToolFacts = Omit<NativeTool['descriptor'], 'id' | 'providerKind' | 'providerId' | 'enabled'>;

/** `Args` is the shape that `inputSchema` lets through. */
export function nativeTool<Args>(
  facts: ToolFacts,
  handler: (args: Args, context: ToolCallContext) => ToolAnswer | Promise<ToolAnswer>,
): NativeTool {
  return {
    descriptor: { id: facts.name, providerKind: 'native', providerId: 'internal', enabled: true, ...facts },
    handler: async (args, context) => handler(args as Args, context),
  };
}
