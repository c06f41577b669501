import type { Page } from 'playwright-core';

/** What every key reports while an input method has it. */
const COMPOSING_KEY_CODE = 229;

/** Begins a composition in the focused field, as an input method for Japanese or Chinese does. */
export async function compose(page: Page, draft: string) {
  const session = await page.context().newCDPSession(page);
  const change = (text: string) =>
    session.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });

  async function endWith(key: string, effect: () => Promise<unknown>): Promise<void> {
    const pressed = { key, code: key, windowsVirtualKeyCode: COMPOSING_KEY_CODE };
    await session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...pressed });
    await effect();
    await session.send('Input.dispatchKeyEvent', { type: 'keyUp', ...pressed });
    await session.detach();
  }

  await change(draft);
  return {
    change,
    /** Enter, which puts `text` in the place of the draft. */
    confirm: (text: string) => endWith('Enter', () => session.send('Input.insertText', { text })),
    /** Escape, which drops the draft. */
    cancel: () => endWith('Escape', () => change('')),
  };
}
