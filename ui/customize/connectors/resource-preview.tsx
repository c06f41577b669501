/*
 * Shows one MCP resource in a dialog, driven by the preview in the MCP store: a null preview
 * renders nothing, and closing goes through the store's closePreview. Each content item is
 * classified first and then drawn as text, as an image, or as a line giving its type and
 * approximate size.
 */
import type { McpResourceContent } from '#bridge';
import { Pre, StateLine } from '#ui/kit';
import { useMcpStore } from '#ui/state';
import { Flow } from '../parts/flow';
import { CodeLine } from '../parts/labels';
import styles from './connectors.module.css';
import { classifyMcpResourceContent } from './presentation';

export function ResourcePreview() {
  const preview = useMcpStore((store) => store.preview);
  // The address, the loading line and the contents are independent of each other below, so a
  // preview may show several at once.
  if (!preview) return null;
  const { uri, contents, loading, error } = preview;
  return (
    <Flow title="Resource preview" style={undefined} error={error} onClose={useMcpStore.getState().closePreview}>
      <CodeLine>{uri}</CodeLine>
      {loading && <StateLine state="loading">Loading preview…</StateLine>}
      {contents.map((content, index) => (
        <Content key={index} content={content} />
      ))}
    </Flow>
  );
}

function Content({ content }: { content: McpResourceContent }) {
  const item = classifyMcpResourceContent(content);
  if (item.kind === 'text') return <Pre maxHeight="60vh">{item.text}</Pre>;
  if (item.kind === 'image') return <img className={styles.image} src={item.dataUrl} alt="MCP resource preview" />;
  return (
    <p className="hint break">
      Binary content is not rendered. {item.mimeType}; approximately {item.byteEstimate} bytes.
    </p>
  );
}
