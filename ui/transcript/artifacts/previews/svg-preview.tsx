/*
 * Shows SVG text as an image with a data URL, but only after its size has been measured, so an
 * image that is too complex is not handed to the browser to draw.
 */
import { useMemo, useState } from 'react';
import { StateLine } from '#ui/kit';
import styles from './previews.module.css';
import { isTooComplex, svgDataUrl } from './svg';

export function SvgPreview({ svg, title }: { svg: string; title: string }) {
  const source = useMemo(() => (isTooComplex(svg) ? undefined : svgDataUrl(svg)), [svg]);
  // Holds the source that failed instead of a flag, so a changed `svg` gets a new try without a
  // reset.
  const [brokenSource, setBrokenSource] = useState<string>();

  if (!source) return <StateLine state="error">This image is too complex for a preview.</StateLine>;
  if (source === brokenSource) return <StateLine state="error">This image cannot be shown.</StateLine>;
  return <img className={styles.image} src={source} alt={title} onError={() => setBrokenSource(source)} />;
}
