/*
 * The page that the store tests drive. It passes the stores on to them, turns key presses into
 * commands and draws a memory summary from the store.
 */
import { createRoot } from 'react-dom/client';
import { executeCommand, shortcutCommand, useMemoryStore, useToastStore } from '.';

export * from '.';

export const toasts = () => useToastStore.getState().toasts.map(({ message }) => message);

/**
 * Raised in the component's body, so a test can set it to 0 and then see whether a store change
 * rendered again.
 */
export const renders = { count: 0 };

function MemorySummary() {
  const counts = useMemoryStore((store) => store.countsByType());
  renders.count++;
  return <p>{counts.all} memories</p>;
}

window.addEventListener('keydown', (press) => {
  const command = shortcutCommand(press);
  if (!command) return;
  press.preventDefault();
  void executeCommand(command, 'shortcut');
});

createRoot(document.getElementById('root') as HTMLElement).render(<MemorySummary />);
