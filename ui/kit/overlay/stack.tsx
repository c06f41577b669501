// The one stack of everything that lies over the frame: drawers, dialogs, palettes and menus.
// Its order is the order on the screen. Escape goes to the topmost overlay alone, and everything beneath the topmost
// modal one is inert, so that no key and no click reaches what the user cannot see.

import { createContext, type ReactNode, type RefObject, use, useEffectEvent, useLayoutEffect } from 'react';
import { createPortal } from 'react-dom';
import { create } from 'zustand';
import { claimKey, type KeyPress, takesKey } from '../keys';

/** Lowest first. Each has its `--layer-*` in the style sheet. */
const LAYERS = [
  'drawer',
  'customize',
  'settings',
  'dialog',
  'worktrees',
  'popover',
  'quick-open',
  'commands',
  'confirm',
  'decision',
] as const;

export type Layer = (typeof LAYERS)[number];

interface Level {
  layer: Layer;
  /** How many steps above its layer an overlay stands, because it opened from another one there. */
  depth: number;
}

interface Overlay extends Level {
  ref: RefObject<HTMLElement | null>;
  modal: boolean;
  escape(): void;
}

interface OverlayOptions {
  layer: Layer;
  open?: boolean;
  /** Makes everything beneath inert. Only for an element in an `OverlayPortal`. */
  modal?: boolean;
  onEscape?(): void;
}

const useStack = create<Overlay[]>(() => []);
const ParentLevel = createContext<Level | undefined>(undefined);

/** Enters an element in the stack. `Modal`, `Dialog` and `PopoverMenu` do this themselves. */
export function useOverlay(ref: RefObject<HTMLElement | null>, options: OverlayOptions) {
  const { open = true, modal = false } = options;
  const { layer, depth } = levelAbove(use(ParentLevel), options.layer);
  const onEscape = useEffectEvent(() => options.onEscape?.());

  useLayoutEffect(() => {
    if (open) return enter({ ref, layer, depth, modal, escape: () => onEscape() });
  }, [open, ref, layer, depth, modal]);

  const isTop = useStack((stack) => stack.at(-1)?.ref === ref);
  return { isTop, level: { layer, depth }, zIndex: `calc(var(--layer-${layer}) + ${depth})` };
}

/** Draws into the document body, where nothing clips it. Overlays among the children lie above this one. */
export function OverlayPortal({ level, children }: { level: Level; children: ReactNode }) {
  return createPortal(<ParentLevel value={level}>{children}</ParentLevel>, document.body);
}

/** Whether the node lies in this overlay or in one above it, such as its submenu. */
export function liesInOrAbove(ref: Overlay['ref'], node: Node): boolean {
  const stack = useStack.getState();
  const index = stack.findIndex((overlay) => overlay.ref === ref);
  return stack.slice(index).some((overlay) => overlay.ref.current?.contains(node));
}

/** Hands an Escape that no control has taken to the topmost overlay. */
export function escapeTopOverlay(event: KeyPress): void {
  const top = useStack.getState().at(-1);
  if (!top || event.key !== 'Escape' || !takesKey(event)) return;
  claimKey(event);
  top.escape();
}

/** React hands an overlay's keys on to the views that drew it, although it hangs elsewhere in the document. */
export function keepOverlayKeys(event: KeyPress): void {
  escapeTopOverlay(event);
  if (event.key === 'Enter' || event.key === 'Tab') event.stopPropagation();
}

function levelAbove(parent: Level | undefined, layer: Layer): Level {
  if (!parent || LAYERS.indexOf(parent.layer) < LAYERS.indexOf(layer)) return { layer, depth: 0 };
  return { layer: parent.layer, depth: parent.depth + 1 };
}

let stopWatching: (() => void) | undefined;

function enter(overlay: Overlay): () => void {
  const lowestFirst = (a: Level, b: Level) => LAYERS.indexOf(a.layer) - LAYERS.indexOf(b.layer) || a.depth - b.depth;
  replaceStack([...useStack.getState(), overlay].sort(lowestFirst));
  return () => replaceStack(useStack.getState().filter((other) => other !== overlay));
}

function replaceStack(stack: Overlay[]): void {
  useStack.setState(stack, true);
  stopWatching?.();
  stopWatching = stack.length > 0 ? watchDocument() : undefined;
  markInert();
}

function watchDocument(): () => void {
  // The desktop layer may add its view of an artifact while a dialog is open.
  const additions = new MutationObserver(markInert);
  additions.observe(document.documentElement, { childList: true });
  // On the document, a key has passed the focused control and not yet reached the application's shortcuts.
  document.addEventListener('keydown', escapeTopOverlay);
  return () => {
    additions.disconnect();
    document.removeEventListener('keydown', escapeTopOverlay);
  };
}

function markInert(): void {
  const stack = useStack.getState();
  const modal = stack.findLast((overlay) => overlay.modal);
  const reachable = modal && stack.slice(stack.indexOf(modal)).map((overlay) => overlay.ref.current);
  for (const element of document.querySelectorAll<HTMLElement>('body > :not([data-above-overlays])')) {
    element.inert = reachable !== undefined && !reachable.includes(element);
  }
  // Artifacts and browser tabs stand beside the body. A drawer holds their panel, so it leaves them alive.
  for (const element of document.querySelectorAll<HTMLElement>('html > [data-keyboard-scope]')) {
    element.inert = modal !== undefined && modal.layer !== 'drawer';
  }
}
