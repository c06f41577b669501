/*
 * Runs the check of the model catalog against the providers and shows its results. The report is
 * owned by the parent: the bar requests it, passes it up through onReport, sums it up in a toast
 * and draws one line for each provider once it comes back as a prop. The chip for a single model
 * draws on the same table of labels and tones as the provider lines.
 */
import type { CatalogVerificationReport, ModelVerification, ProviderVerification } from '#bridge';
import { Badge, Button, type Tone } from '#ui/kit';
import { toast } from '#ui/state';
import { useAction } from '../controls';
import styles from './models.module.css';

type Status = ModelVerification['status'];

/**
 * The Record type demands an entry for each status, so a status added to the bridge type fails to
 * compile until it gets a chip. "unchecked" exists only here, for models without a result.
 */
const STATUS_CHIPS: Record<Status | 'unchecked', { label: string; tone: Tone }> = {
  verified: { label: 'verified', tone: 'success' },
  missing: { label: 'missing', tone: 'error' },
  'auth-failed': { label: 'auth failed', tone: 'error' },
  'no-key': { label: 'no key', tone: 'muted' },
  'unsupported-endpoint': { label: 'unverifiable', tone: 'warning' },
  error: { label: 'error', tone: 'error' },
  unchecked: { label: 'unchecked', tone: 'muted' },
};

export function StatusChip({ status }: { status: Status | undefined }) {
  const { label, tone } = STATUS_CHIPS[status ?? 'unchecked'];
  return (
    <Badge tone={tone} className="push">
      {label}
    </Badge>
  );
}

interface VerificationBarProps {
  /**
   * Undefined until a first check has succeeded; the provider list is left out until then.
   */
  report: CatalogVerificationReport | undefined;
  onReport(report: CatalogVerificationReport): void;
}

export function VerificationBar({ report, onReport }: VerificationBarProps) {
  const action = useAction();
  const verify = () =>
    action.send('verify', {
      request: () => window.api.model.verifyCatalog(),
      failure: 'Catalog verification failed',
      // This report is the fresh answer and hides the prop of the same name, which still holds the
      // earlier one.
      after(report) {
        onReport(report);
        announce(report);
      },
    });

  return (
    <div className="stack">
      <div>
        <Button variant="secondary" busy={action.anyBusy} onClick={verify}>
          {action.anyBusy ? 'Verifying...' : 'Verify against providers'}
        </Button>
      </div>
      {report && (
        <ul className={`inline wrap ${styles.providers}`} aria-label="Providers">
          {report.providers.map((entry) => (
            <ProviderResult key={entry.provider} entry={entry} />
          ))}
        </ul>
      )}
      <p className="hint">
        Chips on each model below show whether the apiModelId is present in the provider's live /v1/models response.
        Missing = the provider does not currently serve that id; unverifiable = the provider does not expose /v1/models
        (no auto-check possible).
      </p>
    </div>
  );
}

/**
 * "ok" is tested first because the chip table has no entry for it; the other provider statuses
 * take their tone from there.
 */
function ProviderResult({ entry }: { entry: ProviderVerification }) {
  return (
    <li className="caption toned" data-tone={entry.status === 'ok' ? 'success' : STATUS_CHIPS[entry.status].tone}>
      {entry.provider}: {entry.status === 'ok' ? `${entry.liveCount} live ids` : entry.status}
    </li>
  );
}

/**
 * A missing model outranks any number of verified ones. With 5 verified, 2 missing and 3 without a
 * key, the toast is a warning that reads "5 verified, 2 missing from live /v1/models, 3 pending a
 * key". With nothing missing it turns into a success, and the part about keys is dropped when its
 * count is 0. Models with other statuses are not mentioned.
 */
function announce({ models }: CatalogVerificationReport): void {
  const count = (wanted: Status) => models.filter(({ status }) => status === wanted).length;
  const [verified, missing, keyless] = [count('verified'), count('missing'), count('no-key')];
  const pending = `, ${keyless} pending a key`;
  if (missing > 0) toast.warning(`${verified} verified, ${missing} missing from live /v1/models${pending}`);
  else if (verified > 0) toast.success(`${verified} verified against live /v1/models${keyless > 0 ? pending : ''}`);
  else toast.warning('No models could be verified. Add a provider key in Settings → API Keys.');
}
