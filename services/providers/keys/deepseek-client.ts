/*
 * Gathers resets and chat calls in one shared object without state of its own. The single reset is
 * fixed to one provider, while the chat methods name none and just pass the model id on.
 */
import type { ModelParams } from '#bridge';
import { chatOnce } from '../chat/once';
import { chatStream } from '../chat/stream';
import type { ApiMessage, ApiTool, ChatStreamCallbacks } from '../chat/types';
import { resetProviderClient, resetProviderClients } from '../endpoints/clients';
import { validateProviderKey } from './validate-key';

/** The providers in their simplest form, for the channels that know of one key only. Leaves no events. */
class DeepSeekClient {
  resetClient(): void {
    resetProviderClient('deepseek');
  }

  resetAll(): void {
    resetProviderClients();
  }

  validateKey(): Promise<boolean> {
    return validateProviderKey('deepseek');
  }

  async chat(messages: ApiMessage[], modelId: string): Promise<string> {
    // Only the text of the answer is handed on; whatever else `chatOnce` returns is dropped.
    return (await chatOnce(messages, modelId)).content;
  }

  chatStream(
    messages: ApiMessage[],
    modelId: string,
    tools: ApiTool[] | undefined,
    onChunk: ChatStreamCallbacks['onChunk'],
    onDone: ChatStreamCallbacks['onDone'],
    onError: ChatStreamCallbacks['onError'],
    signal?: AbortSignal,
    params?: ModelParams,
  ): Promise<void> {
    // The bare name means the imported function, not this method, so nothing recurses.
    return chatStream(messages, modelId, tools, { onChunk, onDone, onError }, signal, params);
  }
}

export const deepseekClient = new DeepSeekClient();
