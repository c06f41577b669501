/*
 * Words a follow-up for its card: its text if it has any, else a count of its attachments, else a
 * fixed phrase.
 */
import type { FollowUp } from '#bridge';
import { counted } from '#ui/kit';
import { followUpText } from '#ui/state';

export function attachmentLabel({ input }: FollowUp): string | undefined {
  // Every item that is not text counts as an image.
  const images = input.filter(({ type }) => type !== 'text').length;
  return images > 0 ? counted(images, 'image attachment') : undefined;
}

export function shownText(followUp: FollowUp): string {
  return followUpText(followUp.input) || attachmentLabel(followUp) || 'Attachment follow-up';
}
