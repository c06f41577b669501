/*
 * Sorts a paste into picture, long code or plain text, and turns pictures and chosen text into
 * attachments in the chat store. A picture is fitted and encoded at once, while code goes back to
 * the caller and reaches `attachPastedText` only if that is chosen. The owner is passed along from
 * the paste, so a slow picture still lands in the draft it was pasted into.
 */
import type { ClipboardEvent } from 'react';
import { errorMessage } from '#bridge';
import { type DraftOwner, toast, useChatStore } from '#ui/state';
import { hasTag, looksLikeCode } from './looks-like-code';
import { blobToDataURL, fitPicture } from './picture';

/** A picture is attached, long code is held back for `onOffer`, and the field pastes all else itself. */
export function handlePaste(event: ClipboardEvent, owner: DraftOwner, onOffer: (text: string) => void): void {
  const { clipboardData } = event;
  const text = clipboardData.getData('text/plain');
  // Spreadsheets and word processors put a picture of the copied text beside it.
  const isRichText = clipboardData.types.includes('text/html') && text.trim() !== '';
  const picture = !isRichText && [...clipboardData.files].find(({ type }) => type.startsWith('image/'));
  if (!picture && !looksLikeCode(text)) return;

  // This has to happen before the handler returns, as the browser pastes right after it.
  event.preventDefault();
  if (picture) void attachPicture(picture, owner);
  else onOffer(text);
}

async function attachPicture(pasted: File, owner: DraftOwner): Promise<void> {
  const { addAttachments, setAttachmentsProcessing } = useChatStore.getState();
  setAttachmentsProcessing(true, owner);
  try {
    const picture = await fitPicture(pasted);
    const { type: mimeType, size } = picture;
    // `image/svg+xml` gives `svg`; a bare `image/` leaves nothing and falls back to `png`.
    const name = pastedName(mimeType.slice('image/'.length).replace('+xml', '') || 'png');
    const previewText = `Pasted image (${Math.round(size / 1024)} KB)`;
    addAttachments(
      [{ kind: 'image', name, mimeType, size, previewText, content: await blobToDataURL(picture) }],
      owner,
    );
  } catch (error) {
    toast.error(`Could not paste image: ${errorMessage(error)}`);
  }
  // Reached after a failure too, since the error is caught above.
  setAttachmentsProcessing(false, owner);
}

export function attachPastedText(content: string, owner: DraftOwner): void {
  const name = pastedName(hasTag(content) ? 'html' : 'txt');
  const { size } = new Blob([content]);
  // A line break at the very end counts as one more line.
  const previewText = `${content.split('\n').length} lines · pasted`;
  useChatStore
    .getState()
    .addAttachments([{ kind: 'text', name, mimeType: 'text/plain', size, previewText, content }], owner);
}

function pastedName(extension: string): string {
  return `pasted-${new Date().toISOString().replace(/[:.]/g, '-')}.${extension}`;
}
