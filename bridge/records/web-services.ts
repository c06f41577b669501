// The hosted services behind the web tools, as their settings pages see them: search, current information, images.

export interface WebSearchProvider {
  id: string;
  /** For lists in the settings. */
  label: string;
  requiresKey: boolean;
  requiresEndpoint: boolean;
}

/** What is absent or blank stays as it is stored. */
export interface WebToolsOptions {
  endpoint?: string;
  apiKey?: string;
}

export interface WebToolsSnapshot {
  provider: string;
  searxngEndpoint: string | null;
  providers: (WebSearchProvider & { hasKey: boolean; active: boolean })[];
}

export type WebToolsTestResult = { ok: true } | { ok: false; error: string };

export const CURRENT_INFO_KINDS = ['finance', 'weather', 'sports'] as const;
export const FINANCE_PROVIDERS = ['finnhub', 'alphavantage'] as const;
export const WEATHER_PROVIDERS = ['open-meteo', 'openweather'] as const;

export type CurrentInfoKind = (typeof CURRENT_INFO_KINDS)[number];
export type FinanceProvider = (typeof FINANCE_PROVIDERS)[number];
export type WeatherProvider = (typeof WEATHER_PROVIDERS)[number];

export interface CurrentInfoSettings {
  financeProvider: FinanceProvider;
  weatherProvider: WeatherProvider;
}

/** `hasKey` says that a key is stored or none is needed, not that it can be decrypted. */
export interface CurrentInfoProviderStatus {
  finance: { provider: FinanceProvider; hasKey: boolean };
  weather: { provider: WeatherProvider; hasKey: boolean; keyRequired: boolean };
  sports: { provider: 'thesportsdb'; hasKey: true; keyRequired: false };
}

export interface CurrentInfoSnapshot {
  kind?: undefined;
  settings: CurrentInfoSettings;
  status: CurrentInfoProviderStatus;
}

export interface CurrentInfoKindSnapshot {
  kind: CurrentInfoKind;
  settings: CurrentInfoSettings;
  status: CurrentInfoProviderStatus[CurrentInfoKind];
}

export type CurrentInfoTestResult = { ok: true } | { ok: false; reason: string };

/** OpenAI's current image models. The first is the default. */
export const IMAGE_MODELS = ['gpt-image-2'] as const;
export const ALLOWED_SIZES: readonly string[] = ['1024x1024', '1024x1536', '1536x1024', 'auto'];

export type ImageGenProviderId = 'openai' | 'stability';

export interface ImageGenSettings {
  provider: ImageGenProviderId;
  model: string;
  size: string;
}

export const DEFAULT_IMAGE_SETTINGS: ImageGenSettings = {
  provider: 'openai',
  model: IMAGE_MODELS[0],
  size: '1024x1024',
};

/** An absent model or size returns to its default. An absent key stays, and a blank one is deleted. */
export interface ImageGenOptions {
  model?: string;
  size?: string;
  apiKey?: string;
}

export interface ImageGenProviderSnapshot extends ImageGenSettings {
  /** The provider's key is stored and can be read. */
  hasKey: boolean;
}

export type ImageGenTestResult =
  { ok: true; sample: { mimeType: string; byteLength: number } } | { ok: false; error: string };
