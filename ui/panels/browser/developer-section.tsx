/*
 * Offers the controls for developer mode on one browser tab: switch it on, decide on the site,
 * attach, capture screenshots and list the evidence. The status from useDeveloperStatus is the
 * source for what is shown and enabled. Actions are bridge requests passed to act, and the hook's
 * busy flag disables buttons and choices meanwhile. The order of use is kept by the disabled
 * flags: attaching needs developer mode and an allowed site, and capturing or clearing needs a
 * session.
 */
import { useRef, useState } from 'react';
import type { BrowserDeveloperSitePolicy, BrowserDeveloperStatus, ScreenshotEvidence } from '#bridge';
import { Button, Checkbox, type Option, Select, StatusDot, TextField } from '#ui/kit';
import styles from './browser.module.css';
import { useDeveloperStatus } from './use-developer-status';

/**
 * Limits the typed text, before it is trimmed.
 */
const LABEL_LENGTH = 120;

const POLICIES: Option<BrowserDeveloperSitePolicy>[] = [
  { value: 'ask', label: 'Ask' },
  { value: 'allow', label: 'Allow' },
  { value: 'deny', label: 'Deny' },
];

export function DeveloperSection({ tabId: id }: { tabId?: string }) {
  const { browser } = window.api;
  const { status, error, busy, act } = useDeveloperStatus(id);
  const session = status?.session;

  // Evidence is listed with the last record first. toReversed returns a copy, so the array inside
  // status keeps its order.
  return (
    <section aria-label="Browser Developer Mode" className={styles.developer}>
      <div className={styles.facts}>
        <Checkbox
          label="Developer Mode"
          checked={status?.enabled ?? false}
          disabled={busy}
          onChange={(enabled) => act(browser.developerSetEnabled({ enabled }))}
        />
        <Recording status={status} />
      </div>
      <div className="inline wrap" data-gap="6">
        <SitePolicy
          status={status}
          disabled={busy}
          onChoose={(decision, origin) => act(browser.developerSetSitePolicy({ id, decision, origin }))}
        />
        {session ? (
          <Button variant="secondary" disabled={busy} onClick={() => act(browser.developerDetach({ id }))}>
            Detach
          </Button>
        ) : (
          <Button
            variant="secondary"
            disabled={busy || !status?.enabled || status.siteDecision !== 'allow'}
            onClick={() => act(browser.developerAttach({ id }))}
          >
            Attach + record
          </Button>
        )}
        <Button disabled={busy || !session} onClick={() => act(browser.developerClear({ id }))}>
          Clear evidence
        </Button>
      </div>
      <Capture
        disabled={busy || !session}
        onCapture={(annotations) => act(browser.developerCapture({ id, annotations }))}
      />
      {error && (
        <p role="alert" className="toned break" data-tone="error">
          {error}
        </p>
      )}
      {status && status.evidence.length > 0 && (
        <ul aria-label="Captured browser evidence" className={styles.evidence}>
          {status.evidence.toReversed().map((record) => (
            <Evidence key={record.referenceId} {...record} />
          ))}
        </ul>
      )}
    </section>
  );
}

function Recording({ status }: { status?: BrowserDeveloperStatus }) {
  // Before the first status each of these is undefined, and the row falls back to 'none',
  // 'Detached' and zeros. The session gives the protocol version, while the observation gives the
  // recording dot and the counts.
  const { session, observation, tabId, url } = status ?? {};
  return (
    <>
      <span title={url ?? undefined}>Target: {session?.targetId ?? tabId ?? 'none'}</span>
      <span className="inline" data-gap="4">
        <StatusDot tone={observation ? 'success' : 'muted'} />
        {observation ? 'Recording' : 'Detached'}
      </span>
      {session && <span>CDP {session.protocolVersion}</span>}
      <span>Console {observation?.consoleCount ?? 0}</span>
      <span>Network {observation?.networkCount ?? 0}</span>
    </>
  );
}

interface SitePolicyProps {
  status?: BrowserDeveloperStatus;
  disabled: boolean;
  /**
   * The origin travels with the decision, so that a choice meant for one site isn't applied to
   * whichever site is loaded by then.
   */
  onChoose(decision: BrowserDeveloperSitePolicy, origin: string): void;
}

/** The choice is for the site that was named when the list opened: the page may move on while it is open. */
function SitePolicy({ status, disabled, onChoose }: SitePolicyProps) {
  // An empty origin means there is no site to decide on: it disables the select and brings up the
  // HTTP(S) hint.
  const origin = status?.origin ?? '';
  // A ref and not state, because the value is read only when a choice is made and noting it needs
  // no render.
  const originAtOpening = useRef<string>(undefined);
  const noteOrigin = () => {
    originAtOpening.current = origin;
  };

  function choose(decision: BrowserDeveloperSitePolicy): void {
    // If the list opened on site A and the page is now on B, the decision goes out with A. The
    // current origin is used only when nothing was noted.
    onChoose(decision, originAtOpening.current ?? origin);
    // Forgotten after use, so a later choice can't pick up this site.
    originAtOpening.current = undefined;
  }

  return (
    <>
      <span className={styles.site}>Site: {origin || 'HTTP(S) required'}</span>
      <Select
        aria-label="Browser Developer site policy"
        width={80}
        options={POLICIES}
        value={status?.siteDecision ?? 'ask'}
        disabled={disabled || !origin}
        onPointerDown={noteOrigin}
        onKeyDown={noteOrigin}
        onChange={choose}
      />
    </>
  );
}

interface CaptureProps {
  disabled: boolean;
  onCapture(annotations: { label: string; x: number; y: number }[]): void;
}

/**
 * When the label is blank, onCapture gets an empty list and the coordinates are dropped; the
 * screenshot itself is still asked for.
 */
function Capture({ disabled, onCapture }: CaptureProps) {
  const [label, setLabel] = useState('');
  // Coordinates are kept as text, so that a field can be empty while it is being edited.
  const [x, setX] = useState('0');
  const [y, setY] = useState('0');
  // The texts " Logo ", "12" and "" give Logo, 12 and 0. The fallback also covers text that isn't
  // a number, for which Number gives NaN.
  const annotation = { label: label.trim(), x: Number(x) || 0, y: Number(y) || 0 };

  return (
    <div className="inline wrap" data-gap="6">
      <TextField
        className={styles.annotation}
        aria-label="Annotation label"
        placeholder="Annotation label (optional)"
        maxLength={LABEL_LENGTH}
        value={label}
        onChange={setLabel}
      />
      <TextField type="number" aria-label="Annotation x coordinate" width={56} value={x} onChange={setX} />
      <TextField type="number" aria-label="Annotation y coordinate" width={56} value={y} onChange={setY} />
      <Button variant="secondary" disabled={disabled} onClick={() => onCapture(annotation.label ? [annotation] : [])}>
        Capture screenshot
      </Button>
    </div>
  );
}

/**
 * The size is rounded up, so 1 byte reads as 1 KiB and 1,025 bytes as 2 KiB.
 */
function Evidence({ referenceId, path, bytes, annotations }: ScreenshotEvidence) {
  // An annotation without a label goes by its id, and without either by the word 'mark'.
  const marks = annotations.map(({ id, label, x, y }) => `${label || id || 'mark'} @ ${x},${y}`);
  return (
    <li>
      <p className="inline">
        <code className="truncate" title={path}>
          {referenceId}
        </code>
        <span className="caption push">{Math.ceil(bytes / 1024)} KiB</span>
      </p>
      {marks.length > 0 && <p className="caption break">Annotations: {marks.join(' | ')}</p>}
    </li>
  );
}
