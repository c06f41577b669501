import { useEffect, useRef, useState } from 'react';
import type { BrowserDeveloperStatus, IpcResult } from '#bridge';
import { request } from '#ui/state';

/** From the end of one read to the start of the next, so that slow answers do not overtake each other. */
const READ_PAUSE_MS = 1000;

type DeveloperAnswer = IpcResult<BrowserDeveloperStatus | { status: BrowserDeveloperStatus }>;

/** Follows the developer status of a tab. `act` takes a request that changes it. */
export function useDeveloperStatus(tabId: string | undefined) {
  const [status, setStatus] = useState<BrowserDeveloperStatus>();
  const [readError, setReadError] = useState<string>();
  // It stays until the next action: the next read would take it away before it could be read.
  const [actionError, setActionError] = useState<string>();
  const [busy, setBusy] = useState(false);
  /** A read that began before an action ended may tell of the time before it. */
  const endedActions = useRef(0);

  useEffect(() => {
    let following = true;
    let timer: ReturnType<typeof setTimeout> | undefined;

    async function read(): Promise<void> {
      const actionsBefore = endedActions.current;
      const answer = await request(window.api.browser.developerStatus({ id: tabId }));
      if (!following) return;
      setReadError(answer.success ? undefined : `Error: ${answer.error || 'Unable to read Browser Developer status'}`);
      if (answer.success && actionsBefore === endedActions.current) setStatus(answer.data);
      timer = setTimeout(read, READ_PAUSE_MS);
    }

    setActionError(undefined);
    void read();
    return () => {
      following = false;
      clearTimeout(timer);
    };
  }, [tabId]);

  async function act(sent: Promise<DeveloperAnswer>): Promise<void> {
    setBusy(true);
    setActionError(undefined);
    const answer = await request(sent);
    endedActions.current++;
    if (answer.success) setStatus('status' in answer.data ? answer.data.status : answer.data);
    else setActionError(answer.error || 'Browser Developer action failed');
    setBusy(false);
  }

  return { status: status?.tabId === (tabId ?? null) ? status : undefined, error: actionError ?? readError, busy, act };
}
