/*
 * Drives the layout store through its actions alone, starting each test with "a" as the current
 * task. Switching to "b" and back shows what is kept per task and what follows the current one.
 */
import { beforeEach, expect, test } from 'vitest';
import { currentWorkspace, useUiStore } from '.';

/**
 * Call it again after each action: an earlier result is a snapshot that does not change.
 */
const ui = useUiStore.getState;
const tabs = () => currentWorkspace(ui()).tabs.map(({ title }) => title);

beforeEach(() => {
  // `true` replaces the state instead of merging, so nothing from the previous test remains.
  useUiStore.setState(useUiStore.getInitialState(), true);
  ui().hydrateRightPanelForConv('a');
});

test('each task has one tab for each thing, and a neighbour takes the place of a closed one', () => {
  ui().setActiveTool('plan');
  ui().requestOpenFile('C:\\src\\main.ts');
  ui().setActiveTool('browser');
  ui().requestOpenFile('C:\\src\\main.ts');
  expect(tabs()).toEqual(['plan', 'main.ts', 'browser']);
  expect(ui()).toMatchObject({ activeTool: 'files', rightPanelCollapsed: false, workspaceFocusRequested: true });

  ui().hydrateRightPanelForConv('b');
  expect(ui()).toMatchObject({ activeTool: null, rightPanelCollapsed: true, requestedOpenFilePath: null });
  ui().hydrateRightPanelForConv('a');
  expect(ui().requestedOpenFilePath).toBe('C:\\src\\main.ts');

  // The middle tab, main.ts, is active first. Closing it shows browser on its right, closing that
  // last tab falls back to plan, and then none is left.
  const shownAfterClosing = tabs().map(() => {
    ui().closeActiveTool();
    return ui().activeTool;
  });
  expect(shownAfterClosing).toEqual(['browser', 'plan', null]);
});

test('a line is revealed only when it can exist, and only in the file that it was asked for', () => {
  // 1.5 is no integer, and 2 ** 53 is one past the largest safe one.
  for (const line of [0, -1, 1.5, 2 ** 53, undefined]) {
    ui().requestOpenFile('/src/', line);
    expect(ui().requestedOpenFileLine).toBeUndefined();
  }
  ui().requestOpenFile('/src/a.ts', 7);
  ui().selectWorkspaceResource('file:/src/a.ts');
  expect(ui().requestedOpenFileLine).toBe(7);
  ui().selectWorkspaceResource('file:/src/');
  expect(ui()).toMatchObject({ requestedOpenFilePath: '/src/', requestedOpenFileLine: undefined });
  // "/src/" ends in an empty segment, so its title falls back to the whole path.
  expect(tabs()).toEqual(['/src/', 'a.ts']);
});

test('tabs are reordered only by a list of exactly the open ones', () => {
  ui().setActiveTool('plan');
  ui().setActiveTool('loop');
  // Too short, then a duplicate of the right length that lacks plan, then an unknown id.
  for (const ids of [['loop:loop'], ['loop:loop', 'loop:loop'], ['loop:loop', 'other']]) {
    ui().reorderWorkspaceResources(ids);
    expect(tabs()).toEqual(['plan', 'loop']);
  }
  ui().reorderWorkspaceResources(['loop:loop', 'plan:plan']);
  expect(tabs()).toEqual(['loop', 'plan']);
});

test('the terminal opens its dock and leaves the panel alone', () => {
  ui().setActiveTool('terminal');
  expect(currentWorkspace(ui())).toMatchObject({ tabs: [], terminalOpen: true });
  expect(ui()).toMatchObject({ rightPanelCollapsed: true, terminalFocusRequested: true });
});

test('the panel opens by itself without taking the focus, and never against the user', () => {
  ui().autoOpenRightPanel('b');
  // Only the record of "b" opens here, and it shows once "b" becomes current.
  expect(ui().rightPanelCollapsed).toBe(true);
  ui().autoOpenRightPanel('a');
  ui().revealTool('plan');
  expect(ui()).toMatchObject({ rightPanelCollapsed: false, activeTool: 'plan', workspaceFocusRequested: false });

  // Collapsing by hand marks "a" as chosen by the user, which blocks the later automatic opening.
  ui().toggleRightPanel();
  ui().hydrateRightPanelForConv('b');
  expect(ui().rightPanelCollapsed).toBe(false);
  ui().hydrateRightPanelForConv('a');
  ui().autoOpenRightPanel('a');
  ui().revealTool('plan');
  expect(ui().rightPanelCollapsed).toBe(true);
});

test('seeds wait for the composer, and are taken once', () => {
  ui().seedComposeDraft('One');
  ui().seedComposeDraft('Two');
  expect([ui().consumeComposeDraft(), ui().consumeComposeDraft()]).toEqual(['One\n\nTwo', '']);
});
