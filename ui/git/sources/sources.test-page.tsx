/*
 * Draws each source of the selected task as a plain button that drops it when clicked, and
 * re-exports the stores so that the tests can reach them.
 */
import { createRoot } from 'react-dom/client';
import { useSources } from './use-sources';

export * from '#ui/state';
export { useGitHubStore } from '../github/store';

function Sources() {
  return useSources().sources.map(({ id, title, subtitle, onRemove }) => (
    <button key={id} type="button" onClick={onRemove}>
      {title} {subtitle}
    </button>
  ));
}

createRoot(document.getElementById('root')!).render(<Sources />);
