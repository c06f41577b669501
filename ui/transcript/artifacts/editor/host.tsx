// The editor stands apart from the card that opens it. The cards of a running turn are replaced when their message is
// stored, and an editor inside one would vanish with what the user was typing.

import { useEffect } from 'react';
import { create } from 'zustand';
import { useChatStore } from '#ui/state';
import { ArtifactEditorDialog } from './editor-dialog';

const useEdited = create<{ artifactId: string; title: string } | null>(() => null);

export function openArtifactEditor(artifactId: string, title: string): void {
  useEdited.setState({ artifactId, title }, true);
}

function close(): void {
  useEdited.setState(null, true);
}

/** Shows the editor that a card has opened. It is mounted once. */
export function ArtifactEditorHost() {
  const edited = useEdited();
  // "Ask Oskavel" writes to the open task, so the editor must not outlast its own.
  useEffect(
    () => useChatStore.subscribe((now, before) => now.activeConversationId !== before.activeConversationId && close()),
    [],
  );
  return edited && <ArtifactEditorDialog key={edited.artifactId} {...edited} onClose={close} />;
}
