import { Button, CodeBlock as CodeBox } from '#ui/kit';
import { useChatStore, useUiStore } from '#ui/state';
import { useCopy } from '../use-copy';
import { detectArtifactType } from './artifact-type';
import { HighlightedCode } from './highlighted-code';

declare global {
  interface Window {
    /** Opens the source as an artifact tab of the active task. The root view installs it. */
    __openArtifact?: (type: string, source: string) => void;
  }
}

const ARTIFACT_PREVIEW_LINES = 4;
const COPIED_MS = 2000;

interface CodeBlockProps {
  code: string;
  /** In lower case. */
  language: string;
  /** The stored message that the code belongs to. Without it there is no "Extract". */
  sourceMessageId?: string;
  /** The closing fence has not arrived yet. */
  growing: boolean;
}

/** Coloured code, or the first lines of an artifact with the button that opens it. */
export function CodeBlock({ code, language, sourceMessageId, growing }: CodeBlockProps) {
  const artifactType = growing ? undefined : detectArtifactType(code, language);

  const actions = (
    <>
      {sourceMessageId && (
        <Button size="sm" onClick={() => extract(sourceMessageId, code)}>
          Extract
        </Button>
      )}
      <CopyButton text={code} />
    </>
  );

  if (!artifactType) {
    return (
      <CodeBox language={language} actions={actions}>
        <HighlightedCode code={code} language={language} growing={growing} />
      </CodeBox>
    );
  }
  const open = <Button onClick={() => window.__openArtifact?.(artifactType, code)}>Open artifact</Button>;
  return (
    <CodeBox language={artifactType} actions={actions} footer={open}>
      {code.split('\n', ARTIFACT_PREVIEW_LINES).join('\n')}
    </CodeBox>
  );
}

function extract(sourceMessageId: string, seedContent: string): void {
  const sourceConversationId = useChatStore.getState().activeConversationId;
  if (!sourceConversationId) return;
  useUiStore.getState().seedSideChat({ sourceConversationId, sourceMessageId, seedKind: 'block', seedContent });
}

function CopyButton({ text }: { text: string }) {
  const { copied, copy } = useCopy(COPIED_MS);
  return (
    <Button size="sm" onClick={() => copy(text)}>
      {copied ? 'Copied' : 'Copy'}
    </Button>
  );
}
