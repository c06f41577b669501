/*
 * Shows a card for each document of a message, with a menu to open, copy or download it and, if it
 * has an artifact, a button to edit it. The three menu actions take their text from
 * `latestContent`, so they deliver accepted edits too. Each card has its own error boundary, so
 * one that breaks leaves its neighbours standing.
 */
import { File } from 'lucide-react';
import type { MessageDocument } from '#bridge';
import { Button, Card, ErrorBoundary, formatSize, MenuRow, PopoverMenu, useMenu } from '#ui/kit';
import { request, toast } from '#ui/state';
import { download, openSandbox } from './actions';
import { CardHeader } from './card-header';
import { openArtifactEditor } from './editor/host';
import { documentKindLabel, documentTint, extensionLabel, routeArtifactType } from './file-kinds';

export function DocumentCardRow({ documents }: { documents?: MessageDocument[] }) {
  if (!documents?.length) return null;
  return (
    <div className="stack">
      {documents.map((doc) => (
        <ErrorBoundary key={doc.id} what="This document">
          <DocumentCard doc={doc} />
        </ErrorBoundary>
      ))}
    </div>
  );
}

function DocumentCard({ doc }: { doc: MessageDocument }) {
  const { id, name, artifactId } = doc;
  const route = routeArtifactType(doc);
  const menu = useMenu('bottom-end');

  async function openInArtifact() {
    // The content goes in as a promise, so `openSandbox` waits for it inside the tracked activity
    // and reports its failure as well. The menu closes only on success; after a failure the user
    // can pick again.
    if (route && (await openSandbox(name, route, latestContent(doc)))) menu.close();
  }

  async function copy() {
    try {
      // The text is fetched first, so a failed read and a refused clipboard end in the same
      // message.
      await navigator.clipboard.writeText(await latestContent(doc));
      toast.success(`Copied ${name}`);
    } catch {
      toast.error('Could not copy to clipboard');
    }
  }

  async function save() {
    try {
      download(name, doc.mimeType || 'text/plain', await latestContent(doc));
    } catch {
      toast.error('Could not download document');
    }
  }

  const facts = [documentKindLabel(doc), extensionLabel(doc), formatSize(doc.sizeBytes)];
  return (
    <Card density="compact" data-document-id={id}>
      <CardHeader icon={File} tint={documentTint(doc)} name={name} facts={facts}>
        <Button {...menu.button} size="sm" caret={menu.popover.open ? 'up' : 'down'}>
          Open in
        </Button>
        {artifactId && (
          <Button size="sm" onClick={() => openArtifactEditor(artifactId, name)}>
            Edit
          </Button>
        )}
      </CardHeader>
      <PopoverMenu {...menu.popover} ariaLabel="Open in">
        <MenuRow
          label="Artifact panel"
          detail={route ? undefined : 'Markdown / HTML / SVG only'}
          disabled={!route}
          onSelect={openInArtifact}
        />
        <MenuRow label="Copy contents" onSelect={menu.closeAnd(copy)} />
        <MenuRow label="Download…" onSelect={menu.closeAnd(save)} />
      </PopoverMenu>
    </Card>
  );
}

/** The message holds the document as it was first written. Accepted edits are in its artifact. */
async function latestContent({ artifactId, content }: MessageDocument): Promise<string> {
  // Without an artifact there are no revisions, and the message's own text is all there is.
  if (!artifactId) return content;
  const answer = await request(window.api.artifact.read(artifactId));
  if (answer.success) return answer.data.revision.content;
  // A failed read does not stop the action: the caller goes on with the first text, and the
  // warning says that edits may be missing.
  toast.warning('Could not load the latest artifact revision; using the original document.');
  return content;
}
