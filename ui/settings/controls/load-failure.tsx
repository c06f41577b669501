import { StateLine } from '#ui/kit';
import type { useLoaded } from './use-loaded';

/** Says why there is nothing to show, and offers to ask again. A failed reload keeps the old data and stays silent. */
export function LoadFailure({ of: { data, error, reload } }: { of: ReturnType<typeof useLoaded<unknown>> }) {
  if (error === undefined || data !== undefined) return null;
  return (
    <StateLine state="error" onRetry={reload}>
      {error}
    </StateLine>
  );
}
