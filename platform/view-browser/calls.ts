import type { Protocol } from 'devtools-protocol';
import type { Bounds } from '#bridge';
import { linkCall } from '../link';

export type MouseInput = Protocol.Input.DispatchMouseEventRequest;
export type KeyInput = Protocol.Input.DispatchKeyEventRequest;
export type PageDialog = Protocol.Page.JavascriptDialogOpeningEvent;

/** The list of a `<select>`, which the browser leaves out of the frames. */
export interface DropDown {
  /** Of the closed control, in the viewport. */
  bounds: Bounds;
  options: { label: string; disabled: boolean; hidden: boolean }[];
  selectedIndex: number;
}

// Answered by the page.
export const placeView = linkCall<[bounds: Bounds]>('place-view');
/** Either way, the last frame goes and an open question is cancelled. */
export const showView = linkCall<[visible: boolean]>('show-view');
/** Answers once the frame is drawn. */
export const drawFrame = linkCall<[jpeg: Uint8Array]>('draw-frame');
/** Null when cancelled, else the typed text, if any. */
export const askPageDialog = linkCall<[dialog: PageDialog], string | null>('page-dialog');
/** The index of the chosen option, or null. */
export const askDropDown = linkCall<[list: DropDown], number | null>('drop-down');
export const cancelQuestion = linkCall<[]>('cancel-view-question');

// Answered by the back end, for the view on screen.
export const reportPixelRatio = linkCall<[ratio: number]>('pixel-ratio');
export const sendMouse = linkCall<[input: MouseInput]>('view-mouse');
export const sendKey = linkCall<[input: KeyInput]>('view-key');
/** Also ends a composition. */
export const insertText = linkCall<[text: string]>('view-text');
export const composeText = linkCall<[text: string]>('view-composition');
export const readSelection = linkCall<[], string>('view-selection');
