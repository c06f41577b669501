/*
 * Reads the stored image settings and fills the gaps with defaults, without writing anything back.
 */
import {
  DEFAULT_IMAGE_SETTINGS,
  type ImageGenProviderId,
  type ImageGenProviderSnapshot,
  type ImageGenSettings,
} from '#bridge';
import { asString } from '#services/base';
import { getKey, readSetting } from '#services/settings';

/** The provider has shut these down. */
const RETIRED_MODELS = ['gpt-image-1', 'dall-e-2', 'dall-e-3'];

export function imageKeyName(provider: ImageGenProviderId): string {
  return `image_gen:${provider}`;
}

/**
 * A retired model is replaced on reading: a stored `dall-e-3` comes out as the default model. The
 * size is not checked against the allowed ones here; the provider does that when it is used.
 */
export function getImageGenSettings(): ImageGenSettings {
  const stored = readSetting('imageGen');
  const model = asString(stored.model);
  return {
    provider: stored.provider === 'stability' ? 'stability' : 'openai',
    model: model && !RETIRED_MODELS.includes(model) ? model : DEFAULT_IMAGE_SETTINGS.model,
    size: asString(stored.size) ?? DEFAULT_IMAGE_SETTINGS.size,
  };
}

/**
 * Tells whether the chosen provider has a key, without including the key itself.
 */
export function getProviderSnapshot(): ImageGenProviderSnapshot {
  const settings = getImageGenSettings();
  return { ...settings, hasKey: Boolean(getKey(imageKeyName(settings.provider))) };
}
