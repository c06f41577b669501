/*
 * Serves the settings channels for image generation: saving a provider with its model, size and
 * key, reading that state back, and trying it with a real request. The test uses what was saved
 * earlier, so a key must be stored before it can succeed.
 */
import {
  DEFAULT_IMAGE_SETTINGS,
  type ImageGenOptions,
  type ImageGenProviderSnapshot,
  type ImageGenTestResult,
  imageGen,
} from '#bridge';
import { asString, errorMessage, handle } from '#services/base';
import { deleteKey, patchSettings, setKey } from '#services/settings';
import { getImageGenProvider } from '../images/provider';
import { getProviderSnapshot, imageKeyName } from '../images/settings';

export function registerImageToolsHandlers(): void {
  handle(imageGen.setProvider, setProvider);
  handle(imageGen.getProvider, getProviderSnapshot);
  handle(imageGen.test, testProvider);
}

function setProvider(provider: string, options?: ImageGenOptions): ImageGenProviderSnapshot {
  if (provider !== 'openai' && provider !== 'stability') throw new Error(`Unknown image gen provider: ${provider}`);
  // A model or size left out goes back to the default, not to the value stored before.
  const model = asString(options?.model) ?? DEFAULT_IMAGE_SETTINGS.model;
  const size = asString(options?.size) ?? DEFAULT_IMAGE_SETTINGS.size;
  patchSettings({ imageGen: { provider, model, size } });
  // A key left out keeps the stored one, while a blank string deletes it.
  if (typeof options?.apiKey === 'string') {
    const key = options.apiKey.trim();
    if (key) setKey(imageKeyName(provider), key);
    else deleteKey(imageKeyName(provider));
  }
  return getProviderSnapshot();
}

/** One real image, the cheapest there is. It is not saved. */
async function testProvider(): Promise<ImageGenTestResult> {
  const provider = getImageGenProvider();
  if (!provider) return { ok: false, error: 'No image generation provider configured. Save an API key first.' };
  try {
    // Size and quality are fixed here, whatever size is stored.
    const [{ mimeType, bytes }] = await provider.generate({ prompt: 'test', size: '1024x1024', quality: 'low' });
    return { ok: true, sample: { mimeType, byteLength: bytes.length } };
  } catch (error) {
    return { ok: false, error: errorMessage(error) };
  }
}
