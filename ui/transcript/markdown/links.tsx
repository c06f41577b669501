// Everything in an answer that can be followed. The page itself never navigates and never loads what a model names.

import { Children, type ComponentProps, createContext, type MouseEvent, type ReactNode, use } from 'react';
import { defaultUrlTransform } from 'react-markdown';
import { FileRef } from '#ui/kit';
import { openWorkspaceFile, request } from '#ui/state';
import { autolinkText, type FileTarget, parseFileLink } from './file-links';

const RESEARCH_PREFIX = 'artifact://research/';
const MIDDLE_BUTTON = 1;

/** A link within a link would open two things with one click, so it is shown as text. */
const InsideLink = createContext(false);

/** Empties a target whose scheme is not safe. */
export function filterTarget(target: string): string {
  return parseFileLink(target) || target.startsWith(RESEARCH_PREFIX) ? target : defaultUrlTransform(target);
}

export function MarkdownLink({ href = '', children, ...rest }: ComponentProps<'a'>) {
  if (use(InsideLink)) return children;

  function click(event: MouseEvent) {
    if (event.button > MIDDLE_BUTTON) return;
    event.preventDefault();
    if (href) follow(href);
  }

  return (
    <a {...rest} href={href || undefined} onClick={click} onAuxClick={click}>
      <InsideLink value={true}>{children}</InsideLink>
    </a>
  );
}

function follow(target: string): void {
  const file = parseFileLink(target);
  if (target.startsWith(RESEARCH_PREFIX)) void openResearchReport(target.slice(RESEARCH_PREFIX.length));
  else if (file) void openWorkspaceFile(file.path, file.line);
  else void request(window.api.artifact.openExternal(target));
}

async function openResearchReport(filename: string): Promise<void> {
  const answer = await request(window.api.research.read(filename));
  if (answer.success) window.__openArtifact?.('markdown', answer.data.content);
  else console.error('[MarkdownRenderer] research:read failed', answer.error);
}

function FileRefSpan({ path, line, children }: FileTarget & { children: ReactNode }) {
  if (use(InsideLink)) return children;
  return (
    <FileRef
      data-file-ref={path}
      data-file-line={line}
      title={line ? `Open ${path} at line ${line}` : `Open ${path}`}
      onOpen={() => openWorkspaceFile(path, line)}
    >
      {children}
    </FileRef>
  );
}

/** The same children, with the paths in their texts turned into file references. */
export function transformChildren(children: ReactNode): ReactNode {
  return Children.map(children, (child) => {
    if (typeof child !== 'string') return child;
    return autolinkText(child).map((segment, index) => {
      if (segment.kind === 'text') return segment.value;
      return (
        <FileRefSpan key={index} path={segment.path} line={segment.line}>
          {segment.raw}
        </FileRefSpan>
      );
    });
  });
}
