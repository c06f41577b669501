import { useEffect, useRef } from 'react';

/** For a request that may outlive its view: tells, when the answer comes, whether the view is still there. */
export function useIsShown(): () => boolean {
  const shown = useRef(false);
  useEffect(() => {
    shown.current = true;
    return () => {
      shown.current = false;
    };
  }, []);
  return () => shown.current;
}
