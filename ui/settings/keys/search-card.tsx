/*
 * Draws the card of one search service: its key status, a hint about its terms and the form to
 * save or delete its key. The card only describes the requests and their messages; KeyForm
 * receives them together with the shared action and the reload callback.
 */
import type { SearchProviderKeyStatus } from '#bridge';
import { ExternalLink, StatusCard, useAction } from '../controls';
import { KeyForm } from './key-form';

/**
 * Keyed by service id. A service without an entry gets no hint, as the lookup is checked before it
 * is drawn.
 */
const TERMS: Record<string, string> = {
  brave: 'Needs a credit card; use beyond the monthly credit is billed.',
  serpapi: 'Free tier: 100 searches/month. No credit card required.',
  tavily: 'Free tier: 1,000 credits/month. No credit card required.',
};

export function SearchCard({ service, reload }: { service: SearchProviderKeyStatus; reload(): Promise<void> }) {
  const { id, label, docsUrl, hasKey } = service;
  const action = useAction();
  // Brave is the one service whose link does not promise a free key, in line with its terms above.
  const linkText = id === 'brave' ? 'Get a key →' : 'Get a free key →';
  return (
    <StatusCard
      title={label}
      tone={hasKey ? 'success' : 'warning'}
      status={hasKey ? 'Stored' : 'No key'}
      actions={docsUrl && <ExternalLink url={docsUrl} text={linkText} about={label} />}
    >
      {TERMS[id] && <p className="hint">{TERMS[id]}</p>}
      <KeyForm
        label={label}
        hasKey={hasKey}
        action={action}
        saving={(key) => ({
          request: () => window.api.settings.saveSearchProviderKey(id, key),
          failure: `Failed to save ${label} key`,
          success: `${label} key saved`,
        })}
        deleting={{
          // Unlike the provider card, no confirm text is passed along with this deletion.
          request: () => window.api.settings.deleteSearchProviderKey(id),
          failure: `Failed to delete ${label} key`,
          success: `${label} key deleted`,
        }}
        reload={reload}
      />
    </StatusCard>
  );
}
