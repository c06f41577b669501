import type { ReactNode } from 'react';
import { Card, Link, StatusDot, type Tone } from '#ui/kit';
import { requestOrToast } from '#ui/state';

interface StatusCardProps {
  title: string;
  /** Of the dot before the title. */
  tone: Tone;
  /** Says in words what the dot says in colour. */
  status?: ReactNode;
  /** Stands at the far end of the title's line. */
  actions?: ReactNode;
  children?: ReactNode;
}

/** One provider or service, and whether it is ready. */
export function StatusCard({ title, tone, status, actions, children }: StatusCardProps) {
  return (
    <Card role="group" aria-label={title} className="stack" data-row>
      <div className="inline wrap">
        <span className="inline">
          <StatusDot tone={tone} />
          <span className="label truncate" title={title}>
            {title}
          </span>
        </span>
        {status && <span className="hint inline">{status}</span>}
        {actions && <div className="inline push">{actions}</div>}
      </div>
      {children}
    </Card>
  );
}

export interface Outcome {
  ok: boolean;
  text: string;
}

/** How a test or an action ended. */
export function OutcomeLine({ outcome }: { outcome: Outcome | undefined }) {
  if (!outcome) return null;
  return (
    <p role="status" className="hint toned break" data-tone={outcome.ok ? 'success' : 'error'}>
      {outcome.text}
    </p>
  );
}

interface ExternalLinkProps {
  url: string;
  text: string;
  /** Tells it from like links for screen readers. */
  about?: string;
}

/** Opens an address in the system's browser. */
export function ExternalLink({ url, text, about }: ExternalLinkProps) {
  const open = () => requestOrToast(window.api.artifact.openExternal(url), 'Could not open the link');
  return (
    <Link size="sm" title={url} aria-label={about && `${text}, ${about}`} onClick={open}>
      {text}
    </Link>
  );
}
