/*
 * Compares the built-in catalog with what the providers currently list. It first asks all
 * providers at the same time, turning each failure into a status with a reason, and then judges
 * every catalog model by the listing of its provider. Models therefore cause no requests of their
 * own.
 */
import type {
  CatalogFailureStatus,
  CatalogVerificationReport,
  ModelDescriptor,
  ModelVerification,
  ProviderVerification,
} from '#bridge';
import { errorMessage } from '#services/base';
import { httpStatusOf } from '../chat/errors';
import { MissingApiKeyError } from '../endpoints/clients';
import { keyRejection } from '../endpoints/provider-errors';
import { PROVIDERS } from '../endpoints/provider-table';
import { listAllProviders } from '../endpoints/resolve-provider';
import { listLiveModelIds, ModelCatalogUnsupportedError } from './live-catalog';
import { MODEL_CATALOG } from './model-catalog';

/** Keeps the report small: an aggregator lists thousands. */
const MAX_REPORTED_IDS = 500;

/** Checks every built-in model against its provider's live list. A provider's failure becomes an entry. */
export async function verifyCatalog(): Promise<CatalogVerificationReport> {
  // `verifyProvider` catches a failed listing, so one provider's failure does not reject the whole
  // batch.
  const listings = await Promise.all(listAllProviders().map(({ id }) => verifyProvider(id)));
  const byProvider = new Map(listings.map((listing) => [listing.provider, listing]));
  // Only the reported ids are cut to 500. Models are checked against the full listing, so one at
  // position 700 still counts as verified, and `liveCount` keeps the full total.
  return {
    generatedAt: Date.now(),
    providers: listings.map((listing) =>
      listing.status === 'ok' ? { ...listing, liveIds: listing.liveIds.slice(0, MAX_REPORTED_IDS) } : listing,
    ),
    models: MODEL_CATALOG.map((model) => verifyModel(model, byProvider.get(model.provider))),
  };
}

async function verifyProvider(provider: string): Promise<ProviderVerification> {
  try {
    const liveIds = await listLiveModelIds(provider);
    return { provider, status: 'ok', liveIds, liveCount: liveIds.length };
  } catch (error) {
    return { provider, ...classifyFailure(error) };
  }
}

/**
 * Specific causes are tested first; what none of them explains ends as 'error'.
 */
function classifyFailure(error: unknown): { status: CatalogFailureStatus; reason: string } {
  if (error instanceof ModelCatalogUnsupportedError) return { status: 'unsupported-endpoint', reason: error.message };
  if (error instanceof MissingApiKeyError) return { status: 'no-key', reason: error.message };

  const rejection = keyRejection(error);
  if (rejection) return { status: 'auth-failed', reason: rejection };

  const httpStatus = httpStatusOf(error);
  if (httpStatus === 404 || httpStatus === 405) {
    return {
      status: 'unsupported-endpoint',
      reason: `Provider does not expose /v1/models (HTTP ${httpStatus}). Catalog entries for this provider cannot be auto-verified.`,
    };
  }
  // `||` also replaces an empty message, so the reason is not blank.
  return { status: 'error', reason: errorMessage(error) || 'Unknown error contacting provider.' };
}

function verifyModel(model: ModelDescriptor, listing: ProviderVerification | undefined): ModelVerification {
  const { id: modelId, name, provider, apiModelId } = model;
  const row = { modelId, name, provider, apiModelId };
  // A provider without any listing is treated like one without a key.
  if (!listing || listing.status === 'no-key') {
    const label = PROVIDERS.get(provider)?.label ?? provider;
    return { ...row, status: 'no-key', reason: `Add a ${label} key in Settings → API Keys to verify.` };
  }
  // A provider's failure passes to all its models: without a list, none can be called missing.
  if (listing.status !== 'ok') return { ...row, status: listing.status, reason: listing.reason };
  // The comparison uses the id sent to the provider, which may differ from the catalog's own, and
  // it must match exactly.
  if (listing.liveIds.includes(apiModelId)) return { ...row, status: 'verified' };
  return { ...row, status: 'missing', reason: `Provider's /v1/models response did not include "${apiModelId}".` };
}
