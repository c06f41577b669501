import { X } from 'lucide-react';
import { type KeyboardEvent, useEffect, useId, useRef } from 'react';
import { StatusDot } from '../feedback/badge';
import { takesKey } from '../keys';
import { classes } from '../styling';
import { IconButton } from './button';
import styles from './tabs.module.css';

interface TabsProps {
  /** The name of the tab list. */
  label: string;
  tabs: readonly { id: string; label: string; title?: string; loading?: boolean }[];
  activeId: string | null | undefined;
  onSelect(id: string): void;
  onClose(id: string): void;
  /** The tab at index i has the element id "<idPrefix>-<i>". */
  idPrefix?: string;
  /** The element id of the panel that shows the active tab. */
  panelId?: string;
  /** In place of "Close <label> tab". */
  closeLabel?: string;
  className?: string;
}

/** Things that are open and can be closed, by their cross or with Delete. */
export function Tabs(props: TabsProps) {
  const { label, tabs, activeId, onSelect, onClose, idPrefix, panelId, closeLabel, className } = props;
  const ownPrefix = useId();
  const list = useRef<HTMLDivElement>(null);
  const activeIndex = tabs.findIndex((tab) => tab.id === activeId);

  useEffect(() => {
    list.current?.children[activeIndex]?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  }, [activeIndex]);

  return (
    <div
      ref={list}
      role="tablist"
      aria-label={label}
      className={classes(styles.tabs, className)}
      onKeyDown={moveBetweenTabs}
    >
      {tabs.map((tab, index) => (
        <div key={tab.id} className={styles.tab}>
          {tab.loading && <StatusDot tone="accent" pulse className={styles.loading} />}
          <button
            type="button"
            role="tab"
            id={`${idPrefix ?? ownPrefix}-${index}`}
            className="truncate"
            title={tab.title ?? tab.label}
            aria-selected={index === activeIndex}
            aria-busy={tab.loading}
            aria-keyshortcuts="Delete"
            aria-controls={panelId}
            tabIndex={index === Math.max(activeIndex, 0) ? 0 : -1}
            onClick={() => onSelect(tab.id)}
            onKeyDown={(event) => event.key === 'Delete' && takesKey(event) && onClose(tab.id)}
          >
            {tab.label}
          </button>
          <IconButton
            // A tab list may hold nothing but tabs, so this is for the mouse alone.
            aria-hidden
            tabIndex={-1}
            icon={X}
            size="sm"
            label={closeLabel ?? `Close ${tab.label} tab`}
            onClick={() => onClose(tab.id)}
          />
        </div>
      ))}
    </div>
  );
}

/** The key handler of a tab list: left, right, Home and End select and focus another tab. */
export function moveBetweenTabs(event: KeyboardEvent<HTMLElement>): void {
  const tabs = [...event.currentTarget.querySelectorAll<HTMLElement>('[role="tab"]:enabled')];
  const index = tabs.indexOf(event.target as HTMLElement);
  const target = { ArrowRight: (index + 1) % tabs.length, ArrowLeft: index - 1, Home: 0, End: -1 }[event.key];
  if (index < 0 || target === undefined || !takesKey(event)) return;
  event.preventDefault();
  tabs.at(target)?.focus();
  tabs.at(target)?.click();
}
