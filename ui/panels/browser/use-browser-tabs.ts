import { type RefObject, useEffect, useState } from 'react';
import type { BrowserTabList, BrowserTabSummary, IpcResult, TabOwner } from '#bridge';
import { request, useUiStore } from '#ui/state';

/** Where each tab was last seen. It outlives the panel, as the drafts do: a page also moves while nobody looks. */
const lastUrls = new Map<string, string>();

export const openBlankTab = (ownerId: TabOwner) => request(window.api.browser.newTab({ ownerId, url: 'about:blank' }));

interface Options {
  addressBar: RefObject<HTMLInputElement | null>;
  /** These two must stay the same. */
  onShown(): void;
  onError(message: string): void;
}

/** Makes the task's browser the visible one for as long as the panel lives, and mirrors its tabs. */
export function useBrowserTabs(ownerId: TabOwner, { addressBar, onShown, onError }: Options): BrowserTabList {
  const [list, setList] = useState<BrowserTabList>({ tabs: [], activeTabId: null });

  useEffect(() => {
    const { browser } = window.api;
    const { setBrowserAddressDraft } = useUiStore.getState();
    // Ids are never reused, and an update may still follow its tab's end.
    const closedIds = new Set<string>();
    let mounted = true;

    /** Otherwise one site's page would stand under the name of another. */
    function dropOutdatedDraft({ id, url }: BrowserTabSummary): void {
      const isTyping = addressBar.current === document.activeElement && addressBar.current?.dataset.tabId === id;
      if (url !== (lastUrls.get(id) ?? url) && !isTyping) setBrowserAddressDraft(id, null);
      lastUrls.set(id, url);
    }

    function goesOn<Data>(answer: IpcResult<Data>, fallback: string): answer is IpcResult<Data> & { success: true } {
      if (mounted && !answer.success) onError(answer.error || fallback);
      return mounted && answer.success;
    }

    async function start(): Promise<void> {
      if (!goesOn(await request(browser.setOwner({ ownerId })), 'Unable to select browser task')) return;
      const listed = await request(browser.listTabs({ ownerId }));
      if (!goesOn(listed, 'Unable to read browser tabs')) return;
      listed.data.tabs.forEach(dropOutdatedDraft);
      setList(listed.data);
      if (listed.data.tabs.length === 0 && !goesOn(await openBlankTab(ownerId), 'Unable to create browser tab')) return;
      const shown = await request(browser.setVisible({ visible: true, ownerId }));
      if (goesOn(shown, 'Unable to show browser view')) onShown();
    }

    const subscriptions = [
      browser.onTabUpdated((tab) => {
        if (tab.ownerId !== ownerId || closedIds.has(tab.id)) return;
        dropOutdatedDraft(tab);
        setList(({ tabs, activeTabId }) => {
          const index = tabs.findIndex(({ id }) => id === tab.id);
          return { tabs: index < 0 ? [...tabs, tab] : tabs.with(index, tab), activeTabId };
        });
      }),
      browser.onTabClosed((closed) => {
        if (closed.ownerId !== ownerId) return;
        closedIds.add(closed.id);
        lastUrls.delete(closed.id);
        setBrowserAddressDraft(closed.id, null);
        setList(({ tabs }) => ({ tabs: tabs.filter(({ id }) => id !== closed.id), activeTabId: closed.activeTabId }));
      }),
      browser.onActiveTab((active) => {
        if (active.ownerId === ownerId) setList(({ tabs }) => ({ tabs, activeTabId: active.id }));
      }),
    ];
    void start();

    return () => {
      mounted = false;
      for (const off of subscriptions) off();
      browser
        .setVisible({ visible: false, ownerId })
        .catch((error) => console.error('[browser] Unable to hide view:', error));
    };
  }, [ownerId, addressBar, onShown, onError]);

  return list;
}
