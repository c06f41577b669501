import { useEffect, useState } from 'react';

/** `copy` answers whether the clipboard took the text, and `copied` says so for a while. */
export function useCopy(copiedMs: number) {
  const [copiedAt, setCopiedAt] = useState<number>();

  useEffect(() => {
    if (!copiedAt) return;
    const timer = setTimeout(() => setCopiedAt(undefined), copiedMs);
    return () => clearTimeout(timer);
  }, [copiedAt, copiedMs]);

  async function copy(text: string): Promise<boolean> {
    try {
      await navigator.clipboard.writeText(text);
      setCopiedAt(Date.now());
      return true;
    } catch {
      setCopiedAt(undefined);
      return false;
    }
  }

  return { copied: copiedAt !== undefined, copy };
}
