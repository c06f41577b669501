/*
 * Draws the buttons at the foot of the sidebar, as icons alone or with their labels. Both forms
 * read the same table, so a place added there appears in both.
 */
import { Blocks, Clock, Settings } from 'lucide-react';
import { Button, IconButton, Toolbar } from '#ui/kit';
import { useUiStore } from '#ui/state';
import styles from './sidebar.module.css';

/**
 * The store is looked up at the click, so the footer does not subscribe to it. The wrappers also
 * keep the click event from reaching openSettings as its argument.
 */
const PLACES = [
  { label: 'Customize', icon: Blocks, open: () => useUiStore.getState().openCustomize() },
  { label: 'Automations', icon: Clock, open: () => useUiStore.getState().openSettings('automations') },
  { label: 'Settings', icon: Settings, open: () => useUiStore.getState().openSettings() },
];

export function SidebarFooter({ iconsOnly = false }) {
  if (iconsOnly) {
    return (
      <footer className={styles.railFooter}>
        {PLACES.map(({ label, icon, open }) => (
          <IconButton key={label} size="lg" icon={icon} label={label} onClick={open} />
        ))}
      </footer>
    );
  }
  return (
    <Toolbar as="footer" className={styles.footer}>
      {PLACES.map(({ label, icon, open }) => (
        <Button key={label} size="sm" plain tight icon={icon} title={label} onClick={open}>
          {label}
        </Button>
      ))}
    </Toolbar>
  );
}
