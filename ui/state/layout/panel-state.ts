import type { Fields } from '#bridge';

/** How the right panel stands in one task. */
interface RightPanelConvState {
  collapsed: boolean;
  /** The user has collapsed or expanded it, and from then on it no longer opens by itself. */
  chosenByUser: boolean;
}

const UNTOUCHED: RightPanelConvState = { collapsed: true, chosenByUser: false };

export function getConvState(
  byTask: Record<string, RightPanelConvState>,
  conversationId: string | null,
): RightPanelConvState {
  return (conversationId === null ? undefined : byTask[conversationId]) ?? UNTOUCHED;
}

export function applyUserToggle(state: RightPanelConvState, collapsed: boolean): RightPanelConvState {
  return state.chosenByUser && state.collapsed === collapsed ? state : { collapsed, chosenByUser: true };
}

/** Answers the very same record when the panel stays as it is. */
export function tryAutoOpen(state: RightPanelConvState): RightPanelConvState {
  return state.collapsed && !state.chosenByUser ? { ...state, collapsed: false } : state;
}

export function decodePanelState({ collapsed, chosenByUser }: Fields): RightPanelConvState | undefined {
  return typeof collapsed === 'boolean' ? { collapsed, chosenByUser: chosenByUser === true } : undefined;
}
