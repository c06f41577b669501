/*
 * Puts a tab strip, an address bar and developer tools around an empty region where the desktop
 * layer shows the page. useBrowserTabs supplies the tabs and the active id; selecting and closing
 * only send requests, and the strip changes when that state does. Errors from placing the view,
 * from the tabs and from navigation meet in one state value, shown above the strip.
 */
import { Plus } from 'lucide-react';
import { useCallback, useRef, useState } from 'react';
import type { Bounds } from '#bridge';
import { Button, IconButton, StateLine, Tabs, Toolbar } from '#ui/kit';
import { request } from '#ui/state';
import type { BodyProps } from '../tool-panel/bodies';
import { useRegion } from '../tool-panel/use-region';
import styles from './browser.module.css';
import { DeveloperSection } from './developer-section';
import { Navigation } from './navigation';
import { openBlankTab, useBrowserTabs } from './use-browser-tabs';

/** The desktop layer draws the page, over the region that this panel keeps empty. */
export function BrowserPanel({ taskId }: BodyProps) {
  const { browser } = window.api;
  const [error, setError] = useState<string>();
  const [developerOpen, setDeveloperOpen] = useState(false);
  // Created here because Navigation and useBrowserTabs are both given the same input element.
  const addressBar = useRef<HTMLInputElement>(null);

  // Memoised without dependencies, so useRegion keeps getting the same function when the panel
  // renders again.
  const placeView = useCallback(async (bounds: Bounds) => {
    const answer = await request(window.api.browser.setBounds(bounds));
    if (!answer.success) setError(answer.error);
  }, []);
  // Has to come before useBrowserTabs, which takes report as its onShown callback.
  const { region, report } = useRegion(placeView);
  const { tabs, activeTabId } = useBrowserTabs(taskId, { addressBar, onShown: report, onError: setError });
  // Undefined while there are no tabs or the active id matches none of them.
  const activeTab = tabs.find(({ id }) => id === activeTabId);

  return (
    <>
      {error !== undefined && <StateLine state="error">Error: {error}</StateLine>}
      <Toolbar className={styles.strip}>
        <Tabs
          label="Browser tabs"
          closeLabel="Close tab"
          tabs={tabs.map(({ id, title, url, loading }) => ({
            id,
            label: title || url || 'New tab',
            title: url,
            loading,
          }))}
          activeId={activeTabId}
          onSelect={(id) => request(browser.setActiveTab({ id }))}
          onClose={(id) => request(browser.closeTab({ id }))}
        />
        <IconButton icon={Plus} label="New tab" onClick={() => openBlankTab(taskId)} />
      </Toolbar>
      <Toolbar ruled>
        <Navigation tab={activeTab} addressBar={addressBar} onError={setError} />
        <Button
          title="Browser Developer Mode"
          aria-expanded={developerOpen}
          onClick={() => setDeveloperOpen(!developerOpen)}
        >
          Dev
        </Button>
      </Toolbar>
      {developerOpen && <DeveloperSection tabId={activeTab?.id} />}
      <section ref={region} aria-label="Browser page" className={styles.region} />
    </>
  );
}
