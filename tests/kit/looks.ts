// Holds every view of the real interface against the same rules, in both modes and at two sizes. The pictures land in
// dist/screenshots/, to be looked at beside each other.

import axe from 'axe-core';
import { expect } from 'vitest';
import { useView } from './view';

export const WIDE = { width: 1440, height: 900 };
/** Here the sidebar and the right panel are drawers. */
export const NARROW = { width: 800, height: 600 };
const MODES = ['dark', 'light'] as const;

export function useLooks() {
  const view = useView<typeof import('../looks/interface.test-page')>({
    page: new URL('../looks/interface.test-page.tsx', import.meta.url),
    env: { OSKAVEL_NO_SANDBOX: '1' },
  });

  /** Looks at what the page shows now. What a change of the window's size would close takes one size only. */
  async function look(name: string, sizes = [WIDE, NARROW]): Promise<void> {
    const { page } = view;
    const faults: Record<string, string[]> = {};
    const blame = (fault: string, variant: string) => (faults[fault] ??= []).push(variant);
    for (const size of sizes) {
      await page.setViewportSize(size);
      for (const mode of MODES) {
        await view.inPage(({ applyThemePreset, getPreset }, mode) => applyThemePreset(getPreset(''), mode), mode);
        await view.screenshot(`${name}-${mode}-${size.width}`);
        for (const fault of await accessibilityFaults()) blame(fault, `${mode} ${size.width}`);
      }
      if (await page.evaluate(() => document.documentElement.scrollWidth > innerWidth)) {
        blame('The page scrolls sideways', `${size.width}`);
      }
    }
    await page.setViewportSize(sizes[0]!);
    expect.soft(faults, name).toEqual({});
  }

  async function accessibilityFaults(): Promise<string[]> {
    const { page } = view;
    if (!(await page.evaluate(() => 'axe' in window))) await page.evaluate(axe.source);
    return page.evaluate(async () => {
      const { violations } = await window.axe.run(document, { resultTypes: ['violations'] });
      return violations
        .filter(({ impact }) => impact === 'serious' || impact === 'critical')
        .flatMap(({ id, nodes }) => nodes.map(({ target, failureSummary }) => `${id}: ${target} ${failureSummary}`));
    });
  }

  return { view, look };
}

declare global {
  interface Window {
    axe: typeof axe;
  }
}
