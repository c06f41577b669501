/** The shape of a provider's answer to the request for its models. */
export type CatalogFormat = 'array' | 'openai' | 'deepinfra';

/** How a provider's live model list is obtained: under its base URL, from a fixed address, or not at all. */
export type CatalogStrategy =
  | { kind: 'openai' }
  | { kind: 'url'; url: string; format: CatalogFormat; auth: 'bearer' | 'x-api-key' | 'none' }
  | { kind: 'unsupported' };

export interface ProviderDescriptor {
  id: string;
  label: string;
  /** The root of the provider's OpenAI-compatible API, before the user's override. */
  baseURL: string;
  /** The name of the provider's key in the key store. */
  keyEnv: string;
  /** Where a key is obtained; empty for a custom provider. */
  docsUrl: string;
  /** The placeholder of the key field. */
  keyHint?: string;
  keyOptional?: boolean;
  /** The interface offers a base-URL field. */
  baseUrlConfigurable?: boolean;
  /** Absent means kind "openai". */
  catalog?: CatalogStrategy;
}

export interface ProviderKeyStatus {
  id: string;
  label: string;
  docsUrl: string;
  keyOptional: boolean;
  keyHint?: string;
  /** The user's override when there is one. */
  baseURL: string;
  baseUrlConfigurable: boolean;
  hasKey: boolean;
}

export type SearchProviderKeyStatus = Pick<ProviderKeyStatus, 'id' | 'label' | 'docsUrl' | 'hasKey'>;

export interface KeyValidationResult {
  ok: boolean;
  /** Present only when the live list answered. */
  modelCount?: number;
  reason?: string;
}

export type ModelTier = 'pro' | 'flash' | 'open' | 'coder' | 'reasoner';

export interface ModelDescriptor {
  id: string;
  name: string;
  provider: string;
  /** The name under which the provider knows the model. */
  apiModelId: string;
  /** In tokens. */
  contextWindow: number;
  supportsTools: boolean;
  supportsVision: boolean;
  /** The model always reasons before it answers. */
  isReasoner?: boolean;
  /** The limit of an answer when the caller gives none. */
  defaultMaxTokens?: number;
  /** A streamed request that offers tools asks for low reasoning effort. */
  reasoningCapOnToolUse?: boolean;
  tier: ModelTier;
  description: string;
}

/** The model that is listed for as long as an OpenRouter key is stored. It cannot be removed. */
export const OPENROUTER_AUTO_ID = 'openrouter/auto';

/** A row of the model picker. Custom models are listed as they are stored, so most fields may be absent. */
export type ModelListEntry = Pick<ModelDescriptor, 'id' | 'name' | 'contextWindow'> &
  Partial<ModelDescriptor> & { custom?: true };

/** What the user enters to add a model. */
export type CustomModelInput = Pick<ModelDescriptor, 'id' | 'name' | 'provider'> &
  Partial<Pick<ModelDescriptor, 'apiModelId' | 'contextWindow' | 'supportsTools' | 'supportsVision'>>;

export interface LiveImportResult {
  imported: number;
  /** Requested ids that the provider already had. */
  skipped: number;
  models: ModelListEntry[];
}

export type CatalogFailureStatus = 'no-key' | 'auth-failed' | 'unsupported-endpoint' | 'error';

export type ProviderVerification =
  | { provider: string; status: 'ok'; liveIds: string[]; liveCount: number }
  | { provider: string; status: CatalogFailureStatus; reason: string };

export interface ModelVerification {
  modelId: string;
  name: string;
  provider: string;
  apiModelId: string;
  status: 'verified' | 'missing' | CatalogFailureStatus;
  /** Absent for "verified". */
  reason?: string;
}

export interface CatalogVerificationReport {
  generatedAt: number;
  providers: ProviderVerification[];
  models: ModelVerification[];
}
