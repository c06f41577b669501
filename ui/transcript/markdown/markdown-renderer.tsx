import type { Root } from 'hast';
import { type ComponentProps, createContext, createElement, memo, use } from 'react';
import ReactMarkdown, { type Components, type ExtraProps, type Options } from 'react-markdown';
import remarkGfm from 'remark-gfm';
import { CodeBlock as CodeBox, classes, Markdown, Table } from '#ui/kit';
import { CodeBlock } from './code-block';
import { filterTarget, MarkdownLink, transformChildren } from './links';
import styles from './markdown-renderer.module.css';
import { streamedBlocks } from './streamed-blocks';

interface MarkdownRendererProps {
  content: string;
  /** The stored message that the text belongs to. It gives code blocks their "Extract". */
  sourceMessageId?: string;
  /** The text is still growing. Reference links and footnotes are resolved once it has stopped. */
  streaming?: boolean;
  size?: 'sm';
  className?: string;
}

/** Shows what a model wrote. HTML in it stays text, and nothing in it is fetched. */
export const MarkdownRenderer = memo(function MarkdownRenderer({
  content,
  sourceMessageId,
  streaming,
  ...look
}: MarkdownRendererProps) {
  const blocks = streaming ? streamedBlocks(content) : [{ start: 0, text: content }];
  return (
    <Markdown {...look}>
      {blocks.map(({ start, ...block }) => (
        <Block key={start} sourceMessageId={sourceMessageId} {...block} />
      ))}
    </Markdown>
  );
});

interface BlockOrigin {
  sourceMessageId?: string;
  openFenceAt?: number;
}

const Origin = createContext<BlockOrigin>({});

const Block = memo(function Block({ text, ...origin }: BlockOrigin & { text: string }) {
  return (
    <Origin value={origin}>
      <ReactMarkdown {...OPTIONS}>{text}</ReactMarkdown>
    </Origin>
  );
});

function Preformatted({ node }: ExtraProps) {
  const { sourceMessageId, openFenceAt = Number.POSITIVE_INFINITY } = use(Origin);
  const element = node?.children[0];
  if (element?.type !== 'element') return null;

  const [text] = element.children;
  const code = text?.type === 'text' ? text.value.replace(/\n$/, '') : '';
  const language = /language-(\w+)/.exec(String(element.properties.className))?.[1]?.toLowerCase();
  if (!language) return <CodeBox>{code}</CodeBox>;
  const growing = (element.position?.start.offset ?? 0) >= openFenceAt;
  return <CodeBlock code={code} language={language} sourceMessageId={sourceMessageId} growing={growing} />;
}

function withFileRefs<Tag extends 'p' | 'li' | 'th' | 'td' | 'strong' | 'em' | 'blockquote'>(tag: Tag) {
  return ({ node: _, children, ...rest }: ComponentProps<Tag> & ExtraProps) =>
    createElement(tag, rest, transformChildren(children));
}

const COMPONENTS: Components = {
  p: withFileRefs('p'),
  li: withFileRefs('li'),
  th: withFileRefs('th'),
  td: withFileRefs('td'),
  strong: withFileRefs('strong'),
  em: withFileRefs('em'),
  blockquote: withFileRefs('blockquote'),
  pre: Preformatted,
  table: ({ children }) => <Table>{children}</Table>,
  a: ({ node: _, ...link }) => <MarkdownLink {...link} />,
  // Loading a picture would tell its host whatever the model wrote into the address.
  img: ({ src, alt }) => (
    <MarkdownLink href={src} title={src}>
      {alt || src}
    </MarkdownLink>
  ),
};

/** A block of HTML is shown as text, which would otherwise lose its line breaks and run into the next block. */
function keepHtmlBlocksApart() {
  return (tree: Root) => {
    tree.children = tree.children.map((node) =>
      node.type === 'raw'
        ? { type: 'element', tagName: 'div', properties: { className: [classes(styles.html)] }, children: [node] }
        : node,
    );
  };
}

const OPTIONS: Options = {
  components: COMPONENTS,
  urlTransform: filterTarget,
  remarkPlugins: [remarkGfm],
  rehypePlugins: [keepHtmlBlocksApart],
  remarkRehypeOptions: { footnoteLabelTagName: 'div', footnoteLabelProperties: { className: ['caption'] } },
};
