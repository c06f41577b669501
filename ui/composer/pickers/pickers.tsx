/*
 * Watches the caret and the text to choose between the file picker and the command palette, and
 * puts a chosen file into both the text and the draft. The caret comes from the document as an
 * external store, and the mention is worked out anew on each render. A mention has precedence, but
 * the palette stays mounted behind it so that it keeps its state.
 */
import { useState, useSyncExternalStore } from 'react';
import type { DraftOwner } from '#ui/state';
import { insertAtCaret, type MessageField } from '../input/field';
import { AtFileMention } from './at-file-mention';
import { detectAtMention } from './mentions';
import { baseName } from './ranking';
import { SlashCommandPalette } from './slash-command-palette';
import { attachWorkspaceFile, useWorkspaceFiles } from './workspace-files';

const CARET_EVENTS = ['selectionchange', 'focusin', 'focusout'];

/** Shows the picker that the text asks for: files for a mention at the caret, else commands for a line with "/". */
export function Pickers({ owner, field, text }: { owner: DraftOwner; field: MessageField; text: string }) {
  // Without the focus the caret counts as 0, where no mention can be found, so the file picker
  // closes.
  const caret = useSyncExternalStore(onCaretMove, () => (document.activeElement === field ? field.selectionStart : 0));
  const [dismissedText, setDismissedText] = useState<string>();
  if (dismissedText !== undefined && dismissedText !== text) setDismissedText(undefined);

  const mention = dismissedText === text ? null : detectAtMention(text, caret);
  const { list, loading } = useWorkspaceFiles(owner, mention !== null);
  // A lone `/` gives an empty query, which still opens the palette; only `undefined` means no
  // command. `/review x` still gives `review`, so the palette stays mounted while arguments are
  // typed.
  const command = text.includes('\n') ? undefined : /^\/(\S*)/.exec(text)?.[1];

  function applyFile(path: string): void {
    if (!mention || !list) return;
    field.setSelectionRange(mention.start, mention.end);
    insertAtCaret(field, `@${baseName(path)} `);
    void attachWorkspaceFile(list.root, path, owner);
  }

  return (
    <>
      {command !== undefined && <SlashCommandPalette field={field} query={command} hidden={mention !== null} />}
      {mention && (
        <AtFileMention
          field={field}
          query={mention.token}
          files={list?.files ?? []}
          loading={loading}
          onApply={applyFile}
          onClose={() => setDismissedText(text)}
        />
      )}
    </>
  );
}

function onCaretMove(listener: () => void): () => void {
  for (const type of CARET_EVENTS) document.addEventListener(type, listener);
  return () => {
    for (const type of CARET_EVENTS) document.removeEventListener(type, listener);
  };
}
