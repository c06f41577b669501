// How the composer's text and attachments become the input of a turn, and how the typed text is found in it again.

import { type ComposerAttachment, type InputItem, MAX_INPUT_ITEM_CHARS, type Message, typedTextOf } from '#bridge';

const FENCE = '```';

/** The typed text, then one item for each attachment. Throws when an attachment cannot be sent. */
export function buildCanonicalFollowUpInput(text: string, attachments: ComposerAttachment[]): InputItem[] {
  return [...textItems(text), ...attachments.flatMap(attachmentItems)];
}

function textItems(text: string): InputItem[] {
  return text.trim() ? [{ type: 'text', text: text.trim() }] : [];
}

function attachmentItems(attachment: ComposerAttachment): InputItem[] {
  const { name, kind, content, mimeType, size: sizeBytes, sourcePath, error } = attachment;
  if (error) throw new Error(`${name}: ${error}`);
  if (kind !== 'image') return textItems(attachmentBlock(attachment));
  if (!content) throw new Error(`${name}: image content is unavailable`);
  // The file may be gone by now, so the back end reads it only when the data URL is too long for an item.
  if (sourcePath && content.length > MAX_INPUT_ITEM_CHARS) {
    return [{ type: 'localImage', path: sourcePath, mimeType, name, sizeBytes }];
  }
  return [{ type: 'image', imageUrl: content, mimeType, name, sizeBytes }];
}

/** What the model is told of an attachment that is no image. It begins with an empty line. */
function attachmentBlock(attachment: ComposerAttachment): string {
  const { name, content, previewText, ragPhase, ragChunkCount } = attachment;
  switch (attachment.kind) {
    case 'text': {
      const extension = /\.([^.]*)$/.exec(name)?.[1]?.toLowerCase() ?? '';
      return `\n\n[Attachment ${name}]\n${FENCE}${extension}\n${content}\n${FENCE}`;
    }
    case 'pdf':
      return `\n\n[PDF ${name}]\n${content || '(no extractable text)'}`;
    case 'binary':
      return `\n\n[Attachment ${name}: ${previewText || 'binary file, content not included.'}]`;
    case 'rag-pending':
      return ragPhase === 'ready'
        ? `\n\n[Indexed corpus: ${name} — ${ragChunkCount ?? '?'} chunks available via retrieval]`
        : `\n\n[Indexing ${name} — chunks not yet available for this turn]`;
    default:
      return '';
  }
}

/** Whether the prompt went out with an indexed file of this name. */
export function namesIndexedFile(prompt: string, name: string): boolean {
  return prompt.includes(`[Indexed corpus: ${name} — `) || prompt.includes(`[Indexing ${name} — `);
}

/** The input as the transcript shows it. */
export function displayInput(input: InputItem[]): string {
  return input.map((item) => (item.type === 'text' ? item.text : `[Image: ${item.name || 'attachment'}]`)).join('\n\n');
}

export function followUpText(input: InputItem[]): string {
  return input.find((item) => item.type === 'text')?.text ?? '';
}

/** The input with this as its first text. */
export function replaceFollowUpText(input: InputItem[], text: string): InputItem[] {
  const index = input.findIndex((item) => item.type === 'text');
  return index < 0 ? [{ type: 'text', text }, ...input] : input.with(index, { type: 'text', text });
}

/** What the user typed, newest first. */
export function getRecentUserPromptsFrom(messages: Message[], limit = 50): string[] {
  const prompts: string[] = [];
  for (const { role, content } of messages.toReversed()) {
    if (prompts.length >= limit) break;
    const typed = role === 'user' && typedTextOf(content);
    if (typed) prompts.push(typed);
  }
  return prompts;
}
