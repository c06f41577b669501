/*
 * Lists the workspace files that match a mention, best first, and leaves keys and highlight to
 * `Picker`. Each row carries the full path as its value, so `onApply` gets a path and not just the
 * name on show.
 */
import { classes } from '#ui/kit';
import type { MessageField } from '../input/field';
import { Picker } from './picker';
import styles from './picker.module.css';
import { baseName, rankFiles } from './ranking';

interface AtFileMentionProps {
  field: MessageField;
  query: string;
  files: string[];
  loading: boolean;
  onApply(path: string): void;
  onClose(): void;
}

export function AtFileMention({ query, files, loading, ...picker }: AtFileMentionProps) {
  const rows = rankFiles(query, files).map((path) => {
    const name = baseName(path);
    // The name comes first and its folder beside it: `src/app.txt` shows `app.txt` and `src`. For
    // a file in the root the cut goes past the start and leaves the folder empty.
    const label = (
      <span className="inline">
        <span className={classes(styles.name, 'label truncate')}>{name}</span>
        <span className={classes(styles.aside, 'truncate')}>{path.slice(0, -name.length - 1)}</span>
      </span>
    );
    return { value: path, title: path, label };
  });
  const noMatch = query ? `No file matches “@${query}”.` : 'No files in workspace.';

  return (
    <Picker
      {...picker}
      label="Workspace files"
      rows={rows}
      empty={loading ? 'Indexing workspace files…' : noMatch}
      footer="↑↓ pick · ⏎ insert · Esc cancel"
      applyKeys={['Enter', 'Tab']}
      resetKey={query}
    />
  );
}
