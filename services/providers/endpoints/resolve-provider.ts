import type { ProviderDescriptor } from '#bridge';
import { readBaseUrlOverride, readCustomProviderDescriptors } from './provider-settings';
import { PROVIDERS } from './provider-table';

export function resolveProviderDescriptor(id: string): ProviderDescriptor | null {
  return PROVIDERS.get(id) ?? readCustomProviderDescriptors().get(id) ?? null;
}

export function listAllProviders(): ProviderDescriptor[] {
  return [...PROVIDERS.values(), ...readCustomProviderDescriptors().values()];
}

function isKnownProvider(value: unknown): value is string {
  return typeof value === 'string' && resolveProviderDescriptor(value) !== null;
}

/** The provider that a request names. */
export function requireProvider(id: string): ProviderDescriptor {
  const provider = resolveProviderDescriptor(id);
  if (!provider) throw new Error(`Unknown provider: ${id}`);
  return provider;
}

/** The provider id that a model names. */
export function requireKnownModelProvider(value: unknown): string {
  if (isKnownProvider(value)) return value;
  throw new Error(`Model provider '${value ?? ''}' is unavailable. Restore the provider or select another model.`);
}

export function getProviderBaseURL(provider: ProviderDescriptor): string {
  return readBaseUrlOverride(provider.id) ?? provider.baseURL;
}
