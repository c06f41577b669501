// Nothing that a model wrote enters the page as markup. Tables and charts are drawn from their data, pictures are
// shown as images, in which no script runs and nothing loads, and the rest runs only in the sandboxed window.

import { memo } from 'react';
import type { VisualizationType } from '#bridge';
import { ChartPreview } from './chart-preview';
import { MermaidPreview } from './mermaid-preview';
import { SvgPreview } from './svg-preview';
import { TablePreview } from './table-preview';

interface PreviewProps {
  type: VisualizationType;
  content: string;
  title: string;
}

export const SafeInlinePreview = memo(function SafeInlinePreview({ type, content, title }: PreviewProps) {
  switch (type) {
    case 'table':
      return <TablePreview content={content} />;
    case 'chart':
      return <ChartPreview content={content} />;
    case 'svg':
      return <SvgPreview svg={content} title={title} />;
    case 'mermaid':
      return <MermaidPreview content={content} title={title} />;
    default:
      return <p>Interactive content is isolated from the chat. Use Open to run it in the artifact sandbox.</p>;
  }
});
