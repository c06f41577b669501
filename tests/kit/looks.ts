// Holds every view of the real interface against the same rules: dark in a wide window and light in a narrow one. With
// OSKAVEL_PICTURES=1 both are looked at in both modes, and pictures land in dist/screenshots/.

import axe from 'axe-core';
import { expect, vi } from 'vitest';
import { useView } from './view';
import type { View } from './view/start';

export const WIDE = { width: 1440, height: 900 };
/** Here the sidebar and the right panel are drawers. */
export const NARROW = { width: 800, height: 600 };
export const BOTH = [WIDE, NARROW];
const WITH_PICTURES = process.env.OSKAVEL_PICTURES === '1';
/** Chromium lets the keyboard focus whatever scrolls. */
const RULES = { 'scrollable-region-focusable': { enabled: false } };

export function useLooks() {
  const view = useView<typeof import('../looks/interface.test-page')>({
    page: new URL('../looks/interface.test-page.tsx', import.meta.url),
    env: { OSKAVEL_NO_SANDBOX: '1' },
  });
  return { view, look: lookThrough(view) };
}

/** For a view that the test has already. */
export function lookThrough(view: View<typeof import('../looks/interface.test-page')>) {
  // A walk through many views takes minutes on a busy machine.
  vi.setConfig({ testTimeout: 600_000 });

  /** Looks at what the page shows now. What a change of the window's size closes, `prepare` opens at each size. */
  return async function look(name: string, sizes = BOTH, prepare?: () => Promise<unknown>): Promise<void> {
    const { page } = view;
    const faults: Record<string, string[]> = {};
    const blame = (fault: string, variant: string) => {
      faults[fault] = [...(faults[fault] ?? []), variant];
    };
    // A colour on its way from one mode to the other would count as too faint.
    await page.emulateMedia({ reducedMotion: 'reduce' });
    for (const size of sizes) {
      await view.resize(size);
      await prepare?.();
      for (const mode of modesAt(size)) {
        await paint(mode);
        for (const fault of await accessibilityFaults()) blame(fault, `${mode} ${size.width}`);
        // By now diagrams have their new colours too.
        if (WITH_PICTURES) await view.screenshot(`${name}-${mode}-${size.width}`);
      }
      if (await page.evaluate(() => document.documentElement.scrollWidth > innerWidth)) {
        blame('The page scrolls sideways', `${size.width}`);
      }
    }
    await view.resize(sizes[0]!);
    expect.soft(faults, name).toEqual({});
  };

  /** Saves no setting. Diagrams take their colours from the store. */
  function paint(mode: 'dark' | 'light'): Promise<void> {
    return view.inPage(({ applyThemePreset, getPreset, useSettingsStore }, themeMode) => {
      useSettingsStore.setState(({ settings }) => ({ settings: { ...settings, themeMode } }));
      applyThemePreset(getPreset(''), themeMode);
    }, mode);
  }

  async function accessibilityFaults(): Promise<string[]> {
    const { page } = view;
    if (!(await page.evaluate(() => 'axe' in window))) await page.evaluate(axe.source);
    return page.evaluate(async (rules) => {
      const { violations } = await window.axe.run(document, { resultTypes: ['violations'], rules });
      return violations
        .filter(({ impact }) => impact === 'serious' || impact === 'critical')
        .flatMap(({ id, nodes }) => nodes.map(({ target, failureSummary }) => `${id}: ${target} ${failureSummary}`));
    }, RULES);
  }
}

function modesAt(size: typeof WIDE): ('dark' | 'light')[] {
  if (WITH_PICTURES) return ['dark', 'light'];
  return [size === NARROW ? 'light' : 'dark'];
}

declare global {
  interface Window {
    axe: typeof axe;
  }
}
