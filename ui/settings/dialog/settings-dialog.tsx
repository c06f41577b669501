/*
 * Joins the search, the navigation and the active page in a modal, with `activeId` deciding which
 * page is drawn. Navigation and search results set it from within, and a newly requested tab in
 * the UI store sets it from outside. The page area is the common place for the focus when a result
 * is chosen, a request arrives or the settings close.
 */
import { X } from 'lucide-react';
import { useEffect, useId, useLayoutEffect, useRef, useState } from 'react';
import { ErrorBoundary, IconButton, Modal, Toolbar, useMediaQuery } from '#ui/kit';
import { type SettingsLeafId, settingsLeaf, useUiStore } from '#ui/state';
import { PageList, PageSelect, tabId } from './navigation';
import { SETTINGS_PAGES } from './pages';
import { SettingsSearch } from './search';
import styles from './settings-dialog.module.css';

const COMPACT_QUERY = '(max-width: 640px)';

export function SettingsDialog({ onClose }: { onClose(): void }) {
  // Read once, when the dialog mounts. Later requests arrive through the subscription below.
  const [activeId, setActiveId] = useState(() => useUiStore.getState().settingsInitialTab ?? 'general');
  // Each request from outside starts the search afresh.
  const [requests, setRequests] = useState(0);
  const compact = useMediaQuery(COMPACT_QUERY);
  const pageArea = useRef<HTMLDivElement>(null);
  const titleId = useId();
  const active = settingsLeaf(activeId);
  const Page = SETTINGS_PAGES[active.id];
  // Both take the same props, so the layout can switch without losing the active page.
  const Navigation = compact ? PageSelect : PageList;

  // A store listener runs at the change itself, before React draws it. The old page is still
  // there, so moving the focus lets its field commit.
  useEffect(
    () =>
      useUiStore.subscribe(({ settingsOpen, settingsInitialTab: requested }, before) => {
        // Null is no request, and a store change that leaves the tab as it was must not pull the
        // user back to it.
        const switches = requested !== null && requested !== before.settingsInitialTab;
        // A field that saves when it is left hears nothing once React has removed it.
        if (switches || !settingsOpen) pageArea.current?.focus();
        if (!switches) return;
        setActiveId(requested);
        // The count is the key of the search, so a new number mounts it again with an empty query.
        setRequests((count) => count + 1);
      }),
    [],
  );

  // Each page opens at its top.
  useLayoutEffect(() => void pageArea.current?.scrollTo(0, 0), [activeId]);

  // The chosen option vanishes with the results, so the focus moves on to the page. A choice in
  // the navigation leaves the focus there.
  function showResult(id: SettingsLeafId) {
    setActiveId(id);
    pageArea.current?.focus();
  }

  // The error boundary is keyed by page, so a failure on one does not carry over to the next. The
  // narrow layout has no tabs to label the panel, so its `aria-label` serves instead.
  return (
    <Modal
      layer="settings"
      width={720}
      className={styles.dialog}
      data-compact={compact || undefined}
      aria-labelledby={titleId}
      closeOnBackdrop={false}
      onClose={onClose}
    >
      <nav className={styles.navigation} aria-label="Settings pages">
        <SettingsSearch key={requests} onChoose={showResult}>
          <Navigation active={active} onSelect={setActiveId} />
        </SettingsSearch>
      </nav>
      <div className={styles.main}>
        <Toolbar as="header" ruled className={styles.header}>
          <h1 id={titleId}>Settings</h1>
          <IconButton icon={X} label="Close settings" className="push" onClick={onClose} />
        </Toolbar>
        <div
          ref={pageArea}
          role="tabpanel"
          tabIndex={-1}
          className={styles.pageArea}
          aria-label={active.label}
          aria-labelledby={compact ? undefined : tabId(active.id)}
        >
          <ErrorBoundary key={active.id} what="This page">
            <Page />
          </ErrorBoundary>
        </div>
      </div>
    </Modal>
  );
}
