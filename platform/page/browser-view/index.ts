// Shows a page of the view browser: its frames on a canvas in the overlay, with the user's input sent back.

import type { Link } from '../../link';
import * as calls from '../../view-browser/calls';
import { element } from '../dialogs/elements';
import { createOverlay } from '../overlay';
import { forwardKeys, forwardPointer } from './input';
import { createQuestions } from './questions';
import { STYLES } from './styles';

export function serveBrowserView(link: Link): void {
  const overlay = createOverlay();
  overlay.element.dataset.browserView = '';
  const canvas = element('canvas');
  // Only a text field gets compositions and pastes, so an unseen one holds the focus for the page.
  const keyboard = element('textarea', { ariaLabel: 'Web page', spellcheck: false, autocapitalize: 'off' });
  const root = overlay.element.attachShadow({ mode: 'open' });
  root.append(element('style', {}, STYLES), canvas, keyboard);
  const questions = createQuestions(root, keyboard);
  let showings = 0;
  let lastDrawn: Promise<unknown> | undefined;

  forwardPointer(link, canvas, keyboard);
  forwardKeys(link, keyboard);
  link.tell(calls.reportPixelRatio, devicePixelRatio);
  link.answer(calls.placeView, overlay.place);
  link.answer(calls.askPageDialog, questions.askPageDialog);
  link.answer(calls.askDropDown, questions.askDropDown);
  link.answer(calls.cancelQuestion, questions.cancel);
  link.answer(calls.showView, (visible) => {
    showings++;
    questions.cancel();
    canvas.width = 0;
    overlay.setVisible(visible);
  });
  link.answer(calls.drawFrame, async (jpeg) => {
    const showing = showings;
    const picture = await createImageBitmap(new Blob([jpeg as Uint8Array<ArrayBuffer>]));
    // A window out of sight has no animation frames, and so is sent no more pictures.
    await lastDrawn;
    if (showing === showings) paint(canvas, picture);
    picture.close();
    lastDrawn = new Promise(requestAnimationFrame);
  });
}

function paint(canvas: HTMLCanvasElement, picture: ImageBitmap): void {
  const { width, height } = picture;
  if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
  canvas.getContext('2d')?.drawImage(picture, 0, 0);
}
