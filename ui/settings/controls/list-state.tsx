import { type ReactNode, useCallback, useEffect, useState } from 'react';
import { StateLine } from '#ui/kit';

interface ListStateProps {
  /** Fills the store that the list comes from. Its identity must be stable. */
  load(): Promise<unknown>;
  /** Whether that has ever succeeded. */
  loaded: boolean;
  empty: boolean;
  loadingText: string;
  failureText: string;
  /** Says that there is nothing to list. */
  children: ReactNode;
}

/** Loads a list when its page opens, and says why none is shown. */
export function ListState({ load, loaded, empty, loadingText, failureText, children }: ListStateProps) {
  const [answered, setAnswered] = useState(false);
  const ask = useCallback(async () => {
    await load();
    setAnswered(true);
  }, [load]);
  useEffect(() => void ask(), [ask]);

  if (!empty) return null;
  if (loaded) return <StateLine>{children}</StateLine>;
  if (!answered) return <StateLine state="loading">{loadingText}</StateLine>;
  return (
    <StateLine state="error" onRetry={ask}>
      {failureText}
    </StateLine>
  );
}
