import { type RefObject, useEffect, useMemo, useRef, useState } from 'react';
import { cachedHighlight, fits, highlight } from './highlighter';

const GROWING_PAUSE_MS = 300;
/** The margins let the colours arrive before the code scrolls into view. */
const NEAR_VIEW = { rootMargin: '600px', scrollMargin: '600px' };

interface HighlightedCodeProps {
  code: string;
  language: string;
  growing: boolean;
}

/** Always shows the whole code. What the highlighter has not seen yet follows the coloured part as plain text. */
export function HighlightedCode({ code, language, growing }: HighlightedCodeProps) {
  const element = useRef<HTMLSpanElement>(null);
  const wasNearView = useWasNearView(element);
  const [result, setResult] = useState(() => cachedHighlight({ code, language }));
  const [waiting, setWaiting] = useState<'answer' | 'pause'>();
  const shown = result && fits(result, { code, language }) ? result : undefined;

  useEffect(() => {
    if (!wasNearView || shown?.code === code || waiting === 'answer' || (waiting === 'pause' && growing)) return;
    setWaiting('answer');
    void highlight({ code, language }).then((next) => {
      setResult(next);
      setWaiting(growing ? 'pause' : undefined);
    });
  }, [code, language, growing, shown, wasNearView, waiting]);

  useEffect(() => {
    if (waiting !== 'pause') return;
    const timer = setTimeout(() => setWaiting(undefined), GROWING_PAUSE_MS);
    return () => clearTimeout(timer);
  }, [waiting]);

  const coloured = useMemo(() => {
    let length = 0;
    const spans = shown?.spans.map(({ text, colour }) => {
      const start = length;
      length += text.length;
      return (
        <span key={start} style={{ color: colour }}>
          {text}
        </span>
      );
    });
    return { length, element: <span>{spans}</span> };
  }, [shown]);

  return (
    <span ref={element}>
      {coloured.element}
      {code.slice(coloured.length)}
    </span>
  );
}

/** A long task has hundreds of code blocks, and most of them are never looked at. */
function useWasNearView(element: RefObject<HTMLElement | null>): boolean {
  const [wasNear, setWasNear] = useState(false);
  useEffect(() => {
    if (wasNear || !element.current) return;
    const observer = new IntersectionObserver(
      (entries) => setWasNear(entries.some((entry) => entry.isIntersecting)),
      NEAR_VIEW,
    );
    observer.observe(element.current);
    return () => observer.disconnect();
  }, [element, wasNear]);
  return wasNear;
}
