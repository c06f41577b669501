import { useState } from 'react';
import { flushSync } from 'react-dom';
import type { IpcResult } from '#bridge';
import { request } from '#ui/state';
import { type Outcome, useAction, useLoaded } from '../controls';

const loadStatus = () => window.api.persistence.getStatus();
const loadEncryption = () => window.api.persistence.getEncryptionStatus();
const loadBackups = () => window.api.persistence.listBackups();

export type Storage = ReturnType<typeof useStorage>;

/** What is known of the database, and the actions on it, which run one at a time. */
export function useStorage() {
  const status = useLoaded(loadStatus);
  const encryption = useLoaded(loadEncryption);
  const backups = useLoaded(loadBackups);
  const action = useAction();
  const [outcome, setOutcome] = useState<Outcome>();

  /** `label` is the action's busy key and its name in the outcome. */
  function run<Data>(label: string, send: () => Promise<IpcResult<Data>>, after?: (data: Data) => void) {
    return action.run(label, async () => {
      // The back end may stand still for seconds, so the page must look busy before it is asked.
      flushSync(() => setOutcome(undefined));
      const answer = await request(send());
      if (!answer.success) return setOutcome({ ok: false, text: answer.error || `${label} failed` });
      setOutcome({ ok: true, text: `${label} complete.` });
      after?.(answer.data);
      await Promise.all([status.reload(), encryption.reload(), backups.reload()]);
    });
  }

  return { status, encryption, backups, action, outcome, run };
}
