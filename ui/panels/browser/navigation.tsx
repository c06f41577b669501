/*
 * Draws the back, forward and reload buttons and the address field for one browser tab. The field
 * shows the tab's draft from the UI store or, without one, the tab's URL. Typing writes the draft;
 * Escape or a successful navigation clears it, so that the URL shows again.
 */
import { ChevronLeft, ChevronRight, RotateCw } from 'lucide-react';
import type { KeyboardEvent, RefObject } from 'react';
import type { BrowserTabSummary } from '#bridge';
import { claimKey, IconButton, TextField, takesKey } from '#ui/kit';
import { request, useUiStore } from '#ui/state';
import styles from './browser.module.css';

interface NavigationProps {
  tab?: BrowserTabSummary;
  /**
   * Filled with the input below. Its data-tab-id lets useBrowserTabs tell whose address is being
   * typed.
   */
  addressBar: RefObject<HTMLInputElement | null>;
  onError(message: string): void;
}

export function Navigation({ tab, addressBar, onError }: NavigationProps) {
  // An emptied field is the draft '' and stays empty, because `??` falls back to the URL on null
  // or undefined alone.
  const address = useUiStore((ui) => (tab ? (ui.browserAddressDrafts[tab.id] ?? tab.url) : ''));
  const { setBrowserAddressDraft } = useUiStore.getState();
  const go = (step: 'back' | 'forward' | 'reload') => tab && request(window.api.browser[step]({ id: tab.id }));

  async function navigate(id: string): Promise<void> {
    // `address` belongs to the render in which Enter was pressed, so the comparison below is with
    // the text that was sent.
    const answer = await request(window.api.browser.navigate({ id, url: address }));
    if (!answer.success) return onError(answer.error || 'Navigation failed');
    // What was typed while the request ran stays.
    if (useUiStore.getState().browserAddressDrafts[id] === address) setBrowserAddressDraft(id, null);
  }

  function handleKey(event: KeyboardEvent): void {
    if (!tab || !takesKey(event)) return;
    if (event.key === 'Enter') void navigate(tab.id);
    if (event.key === 'Escape') {
      claimKey(event);
      setBrowserAddressDraft(tab.id, null);
    }
  }

  return (
    <>
      <IconButton icon={ChevronLeft} label="Back" disabled={!tab?.canGoBack} onClick={() => go('back')} />
      <IconButton icon={ChevronRight} label="Forward" disabled={!tab?.canGoForward} onClick={() => go('forward')} />
      <IconButton icon={RotateCw} iconSize="sm" label="Reload" disabled={!tab} onClick={() => go('reload')} />
      <TextField
        ref={addressBar}
        className={styles.address}
        aria-label="Address"
        placeholder="Search Google or type a URL"
        data-tab-id={tab?.id}
        disabled={!tab}
        value={address}
        onChange={(text) => tab && setBrowserAddressDraft(tab.id, text)}
        // What is typed replaces the address, as in any browser.
        onFocus={(event) => event.target.select()}
        onKeyDown={handleKey}
      />
    </>
  );
}
