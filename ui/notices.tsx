/*
 * Shows two kinds of message from `window.api`: the database's present state, and notices pushed
 * by the back end. Each notice also triggers a new check of the database, so the banner follows
 * the latest answer, while a notice stays until it is dismissed.
 */
import { useEffect, useState } from 'react';

type Severity = 'error' | 'warning';

/** A banner while something is wrong with the database, and the back end's notices until they are dismissed. */
export function Notices() {
  const [trouble, setTrouble] = useState<string>();
  /** By message, so that one that repeats shows once. */
  const [notices, setNotices] = useState(new Map<string, Severity>());

  useEffect(() => {
    const { app } = window.api;
    const checkDatabase = () => void databaseTrouble().then(setTrouble);
    const show = (message: string, severity: Severity) => {
      // A new Map, because React skips the render when the state is the same object. A repeated
      // message keeps its place and takes the newer severity.
      setNotices((shown) => new Map(shown).set(message, severity));
      checkDatabase();
    };
    const offError = app.onError(({ message }) => show(message, 'error'));
    const offWarning = app.onWarning(({ message }) => show(message, 'warning'));
    checkDatabase();
    return () => {
      offError();
      offWarning();
    };
  }, []);

  const dismiss = (message: string) => setNotices((shown) => new Map([...shown].filter(([text]) => text !== message)));

  return (
    <aside>
      {trouble && (
        <p role="alert" className="notice error">
          {trouble}
        </p>
      )}
      {[...notices].map(([message, severity]) => (
        <p key={message} role="status" className={`notice ${severity}`}>
          {message}
          <button type="button" aria-label="Dismiss" onClick={() => dismiss(message)}>
            ×
          </button>
        </p>
      ))}
    </aside>
  );
}

/**
 * Undefined means no trouble and removes the banner. A failed status request counts as trouble.
 */
async function databaseTrouble(): Promise<string | undefined> {
  const answer = await window.api.persistence.getStatus();
  if (!answer.success) return `The state of the database is unknown: ${answer.error}`;
  const { openError, lastIntegrity } = answer.data;
  if (openError) return `The database cannot be opened: ${openError}`;
  // Compared with false, so that a missing integrity result raises no alarm.
  if (lastIntegrity?.ok === false) return `The database failed its integrity check: ${lastIntegrity.result}`;
}
