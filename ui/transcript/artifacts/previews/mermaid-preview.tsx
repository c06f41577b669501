/*
 * Turns Mermaid source into SVG text and hands it to the image preview, so the drawing does not
 * enter the page as markup. A change of content or theme draws it again, and the earlier outcome
 * stays in view until the new one arrives.
 */
import { useEffect, useState } from 'react';
import { errorMessage } from '#bridge';
import { StateLine } from '#ui/kit';
import { useSettingsStore } from '#ui/state';
import styles from './previews.module.css';
import { SvgPreview } from './svg-preview';

export function MermaidPreview({ content, title }: { content: string; title: string }) {
  const dark = useSettingsStore(({ settings }) => settings.themeMode !== 'light');
  const [outcome, setOutcome] = useState<{ svg: string } | { error: string }>();

  useEffect(() => {
    // A slow drawing of old content may end after a newer one. The cleanup clears this flag, so
    // the late result is dropped.
    let wanted = true;
    drawDiagram(content, dark).then(
      (svg) => wanted && setOutcome({ svg }),
      (error) => wanted && setOutcome({ error: errorMessage(error) }),
    );
    return () => {
      wanted = false;
    };
  }, [content, dark]);

  if (!outcome) return <StateLine state="loading">Rendering diagram…</StateLine>;
  if ('svg' in outcome) return <SvgPreview svg={outcome.svg} title={title} />;
  return (
    <StateLine state="error" className={styles.syntaxError}>
      <code>{outcome.error}</code>
    </StateLine>
  );
}

async function drawDiagram(content: string, dark: boolean): Promise<string> {
  const { default: mermaid } = await import('mermaid');
  // These settings belong to the module, not to one diagram, so they are set before each drawing
  // to carry the current theme.
  mermaid.initialize({ startOnLoad: false, securityLevel: 'strict', theme: dark ? 'dark' : 'default' });
  const { svg } = await mermaid.render(`oskavel-mermaid-${crypto.randomUUID()}`, content);
  // Without a width of its own, a small diagram would be blown up to fill the card.
  return svg.replace(/(viewBox="\S+ \S+ (\S+) \S+") width="100%"/, '$1 width="$2"');
}
