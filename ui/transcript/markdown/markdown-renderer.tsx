import type { Root } from 'hast';
import {
  type ComponentProps,
  createContext,
  createElement,
  memo,
  type ReactElement,
  use,
  useDeferredValue,
  useMemo,
} from 'react';
import ReactMarkdown, { type Components, type ExtraProps, type Options } from 'react-markdown';
import remarkGfm from 'remark-gfm';
import { CodeBlock as CodeBox, classes, Markdown, Table } from '#ui/kit';
import { CodeBlock } from './code-block';
import { filterTarget, MarkdownLink, transformChildren } from './links';
import styles from './markdown-renderer.module.css';
import { finishedBlocks, streamedBlocks } from './streamed-blocks';

/** The end of an answer is what an opened task shows. This much of it is never postponed. */
const END_IN_VIEW_LENGTH = 5000;
const MAX_PARSED_BLOCKS = 2000;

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
  const blocks = useMemo(() => (streaming ? streamedBlocks(content) : finishedBlocks(content)), [content, streaming]);
  // A long answer is drawn twice: at once with what is parsed already, then in the background, block by block.
  const firstDraw = useDeferredValue(false, blocks.length > 1 || undefined);
  return (
    <Markdown {...look}>
      {blocks.map(({ start, text, openFenceAt }, index) => (
        <Block
          key={start}
          text={text}
          openFenceAt={openFenceAt}
          sourceMessageId={sourceMessageId}
          isLast={index === blocks.length - 1}
          postponed={firstDraw && start + text.length < content.length - END_IN_VIEW_LENGTH && !parsedBlocks.has(text)}
        />
      ))}
    </Markdown>
  );
});

interface BlockOrigin {
  sourceMessageId?: string;
  openFenceAt?: number;
}

const Origin = createContext<BlockOrigin>({});

interface BlockProps extends BlockOrigin {
  text: string;
  isLast: boolean;
  postponed: boolean;
}

const Block = memo(function Block({ text, isLast, postponed, ...origin }: BlockProps) {
  if (postponed)
    return (
      <p className={styles.verbatim} dir="auto">
        {text.trimEnd()}
      </p>
    );
  return <Origin value={origin}>{isLast ? parse(text) : parseOnce(text)}</Origin>;
});

function parse(text: string): ReactElement {
  return ReactMarkdown({ ...OPTIONS, children: text });
}

/** By their text, oldest first. The stored answer takes over the blocks that were parsed while it streamed. */
const parsedBlocks = new Map<string, ReactElement>();

function parseOnce(text: string): ReactElement {
  const parsed = parsedBlocks.get(text) ?? parse(text);
  parsedBlocks.set(text, parsed);
  const [oldest = ''] = parsedBlocks.keys();
  if (parsedBlocks.size > MAX_PARSED_BLOCKS) parsedBlocks.delete(oldest);
  return parsed;
}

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
  table: ({ node: _, ...table }) => <Table {...table} />,
  // The box of a task list.
  input: ({ node: _, ...box }) => <input aria-label={box.checked ? 'Done' : 'To do'} {...box} />,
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
        ? { type: 'element', tagName: 'div', properties: { className: [classes(styles.verbatim)] }, children: [node] }
        : node,
    );
  };
}

/** Arabic or Hebrew runs from right to left, whatever the language of the blocks around it. */
function followScripts() {
  return (tree: Root) => {
    for (const node of tree.children) if (node.type === 'element') node.properties.dir = 'auto';
  };
}

const OPTIONS: Options = {
  components: COMPONENTS,
  urlTransform: filterTarget,
  remarkPlugins: [remarkGfm],
  rehypePlugins: [keepHtmlBlocksApart, followScripts],
  remarkRehypeOptions: { footnoteLabelTagName: 'div', footnoteLabelProperties: { className: ['caption'] } },
};
