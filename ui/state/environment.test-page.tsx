/*
 * Prints what the environment hook returns as JSON, and exports the layout store for tests to
 * drive.
 */
import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { useEnvironment } from './environment';

export { useUiStore } from './layout';

const Page = () => <output>{JSON.stringify(useEnvironment())}</output>;

createRoot(document.getElementById('root')!).render(
  <StrictMode>
    <Page />
  </StrictMode>,
);
