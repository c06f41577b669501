import { TextArea } from '#ui/kit';
import { contentOffset, type Range } from './selection';

/** The text to select in. A `readOnly` field has no caret, so the keyboard could not choose a range in it. */
export function SourceField({ content, onSelect }: { content: string; onSelect(range: Range): void }) {
  return (
    <TextArea
      ref={refuseInput}
      mono
      autoFocus
      rows={10}
      aria-readonly
      aria-label="Artifact source; select the range to edit"
      value={content.replace(/\r\n?/g, '\n')}
      onSelect={({ currentTarget: { selectionStart, selectionEnd } }) =>
        onSelect({ start: contentOffset(content, selectionStart), end: contentOffset(content, selectionEnd) })
      }
    />
  );
}

/** React's own `onBeforeInput` does not hear deletions. */
function refuseInput(field: HTMLTextAreaElement) {
  const refuse = (event: Event) => event.preventDefault();
  field.addEventListener('beforeinput', refuse);
  return () => field.removeEventListener('beforeinput', refuse);
}
