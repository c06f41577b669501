/*
 * Shows a message with its buttons on the stage and answers with the index of the chosen one. A
 * button closes with its own position, cancelling closes with `cancelId`: of `['Save',
 * 'Discard']`, the second answers 1.
 */
import type { MessageOptions } from '../../dialogs/calls';
import { answerButton, element, icon } from './elements';
import { moveFocus, type Stage } from './stage';

export function askMessage(stage: Stage, options: MessageOptions): Promise<number> {
  const { type, title, message, detail, defaultId, cancelId } = options;
  return stage.show((close) => {
    const buttons = options.buttons.map((label, id) =>
      Object.assign(
        answerButton(label, () => close(id)),
        id === defaultId && { autofocus: true, className: 'primary' },
      ),
    );
    const footer = element('footer', {}, ...buttons);
    // It takes the focus so that a long command can be read to its end with the keys.
    const text = element(
      'div',
      { className: 'text', id: 'text', tabIndex: 0 },
      element('p', {}, message),
      detail !== '' && element('p', { className: 'detail' }, detail),
    );
    const dialog = element(
      'dialog',
      { className: 'message', role: 'alertdialog', ariaLabel: title },
      element('h1', {}, icon(type), title),
      text,
      footer,
    );
    dialog.setAttribute('aria-describedby', text.id);
    return {
      dialog,
      cancel: () => close(cancelId),
      onKey({ key }, focused) {
        // Keys refused here go back to the stage, which handles Escape and Tab.
        if (key !== 'ArrowLeft' && key !== 'ArrowRight') return false;
        // From the text, which is not in the footer, Right goes to the first button and Left to
        // the last.
        moveFocus(footer, focused, key === 'ArrowLeft' ? -1 : 1);
        return true;
      },
    };
  });
}
