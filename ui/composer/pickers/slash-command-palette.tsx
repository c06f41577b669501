/*
 * Offers stored commands for the word after the slash and writes the chosen one into the field.
 * The commands live in a shared store, which is loaded on mount and then kept current by change
 * events. Rows are ranked anew on each render from that store and the query.
 */
import { useEffect, useState } from 'react';
import { Badge, classes } from '#ui/kit';
import { useSlashCommandsStore } from '#ui/state';
import { insertAtCaret, type MessageField } from '../input/field';
import { Picker } from './picker';
import styles from './picker.module.css';
import { rankCommands } from './ranking';

interface SlashCommandPaletteProps {
  field: MessageField;
  query: string;
  /** Another picker has its place. */
  hidden: boolean;
}

/** Offers the names of the stored commands. Once closed, it stays so for as long as it is mounted. */
export function SlashCommandPalette({ field, query, hidden }: SlashCommandPaletteProps) {
  const commands = useSlashCommandsStore((state) => state.commands);
  const [closed, setClosed] = useState(false);

  // The list may have changed while nobody listened.
  useEffect(() => {
    const { load, applyChange } = useSlashCommandsStore.getState();
    void load();
    // The returned function ends the subscription on unmount.
    return window.api.slash.onChanged(applyChange);
  }, []);

  function apply(name: string): void {
    // The whole text is selected so that the command replaces it, including anything typed after
    // the name.
    field.select();
    insertAtCaret(field, `/${name} `);
    // The new text still begins with a slash, so without this the palette would stay open.
    setClosed(true);
  }

  // This stands after the hooks, so a hidden palette still follows changes and remembers being
  // closed.
  if (closed || hidden) return null;
  const rows = rankCommands(commands, query).map(({ name, source, args, description }) => ({
    value: name,
    title: `/${name}`,
    label: (
      <span className="inline">
        <span className="mono truncate">/{name}</span>
        <Badge variant="outline">{source}</Badge>
        <span className={classes(styles.aside, 'truncate')}>{args.map((arg) => `<${arg}>`).join(' ')}</span>
      </span>
    ),
    detail: description && <span className={styles.description}>{description}</span>,
  }));
  const hint = (
    <>
      No slash command matches “/{query}”. Drop a markdown file in <code>userData/slash-commands/</code> to add one.
    </>
  );
  // Enter is not an apply key and passes on to the field. Without rows, Escape does too, as there
  // is no `onClose` then.
  return (
    <Picker
      field={field}
      label="Slash commands"
      rows={rows}
      empty={hint}
      applyKeys={['Tab']}
      onApply={apply}
      onClose={rows.length > 0 ? () => setClosed(true) : undefined}
    />
  );
}
