import { type ComponentProps, type ReactNode, Suspense } from 'react';
import { Dialog, ErrorBoundary } from '#ui/kit';

/** Lets a view load late, or fail, without taking the rest of the window with it. */
export function Guarded({ children, ...boundary }: ComponentProps<typeof ErrorBoundary>) {
  return (
    <ErrorBoundary {...boundary}>
      <Suspense>{children}</Suspense>
    </ErrorBoundary>
  );
}

/** An overlay has no place in the page where its failure could stand, so the failure gets a dialog. */
export function GuardedOverlay({ what, onClose, children }: { what: string; onClose(): void; children: ReactNode }) {
  const inDialog = (failure: ReactNode) => (
    <Dialog title={what} closeLabel="Close" onClose={onClose}>
      {failure}
    </Dialog>
  );
  return (
    <Guarded what={what} around={inDialog}>
      {children}
    </Guarded>
  );
}
