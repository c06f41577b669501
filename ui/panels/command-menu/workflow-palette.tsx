/*
 * Shows the command menu as a modal that holds either the searchable list or the editor for a new
 * workflow. The query and the filter go to useMenuItems, and its items go on to useResults, which
 * supplies the field's props, the key handling and the rows. Both values live in this component,
 * so a visit to the editor leaves the search as it was. A chosen row ends in choose, which closes
 * the menu and runs the command.
 */
import { ArrowLeft, Plus, Search, X } from 'lucide-react';
import { type KeyboardEvent, useState } from 'react';
import { flushSync } from 'react-dom';
import {
  Banner,
  Button,
  claimKey,
  IconButton,
  Modal,
  onDemand,
  Segmented,
  StateLine,
  TextField,
  takesKey,
} from '#ui/kit';
import { type AppCommand, executeCommand, shortcutHint, useUiStore } from '#ui/state';
import palette from '../palette/palette.module.css';
import { Results, useResults } from '../palette/results';
import styles from './command-menu.module.css';
import { FILTERS, type Filter } from './items';
import { useMenuItems } from './use-menu-items';

/**
 * The dynamic import lets the editor's code load separately from the menu.
 */
const WorkflowEditor = onDemand(async () => (await import('../workflow-editor/workflow-editor')).WorkflowEditor);

const idOf = (item: AppCommand) => item.id;
const close = () => useUiStore.getState().closeWorkflowPalette();

/** The command menu. It also holds the editor for a new workflow. */
export function WorkflowPalette() {
  const [query, setQuery] = useState('');
  const [filter, setFilter] = useState<Filter>('all');
  const [editing, setEditing] = useState(false);
  const { items, owner, scopeLabel, truncated, loading, failures, retry } = useMenuItems(query, filter);
  // The search string names the question, not the answer: it changes with the task, the filter or
  // the query, but not when more items arrive. The highlight can therefore stay on its item while
  // slower sources come in.
  const results = useResults({ items, idOf, search: `${owner} ${filter} ${query}`, onChoose: choose });

  function leaveEditorOnEscape(event: KeyboardEvent): void {
    if (event.key !== 'Escape' || !takesKey(event)) return;
    // Claimed so that the same press does not also close the menu: one Escape leaves the editor,
    // the next one closes.
    claimKey(event);
    setEditing(false);
  }

  return (
    <Modal
      aria-label="Command menu"
      layer="commands"
      placement="top"
      width={editing ? 920 : 640}
      onClose={close}
      onKeyDown={editing ? leaveEditorOnEscape : results.handleKey}
    >
      <div className={palette.header}>
        {editing ? (
          <Button icon={ArrowLeft} onClick={() => setEditing(false)}>
            Back to commands
          </Button>
        ) : (
          <TextField
            autoFocus
            className="grow"
            icon={Search}
            aria-label="Search commands, tasks and files"
            placeholder="Search commands, tasks and files…"
            value={query}
            onChange={setQuery}
            {...results.field}
          />
        )}
        <IconButton className="push" icon={X} label="Close command menu" onClick={close} />
      </div>
      {editing ? (
        <WorkflowEditor onSaved={() => setEditing(false)} />
      ) : (
        <>
          <div className={styles.filters}>
            <Segmented<Filter> label="Kind" options={FILTERS} value={filter} onChange={setFilter} />
            <Button className="push" icon={Plus} onClick={() => setEditing(true)}>
              New workflow
            </Button>
          </div>
          <div className={styles.scope}>
            <p className="truncate">Tasks: {scopeLabel}</p>
            {loading.length > 0 && <p role="status">Loading {loading.join(', ')}…</p>}
          </div>
          {failures.length > 0 && (
            <Banner
              tone="error"
              className={palette.note}
              actions={
                <Button variant="secondary" size="sm" onClick={retry}>
                  Retry command sources
                </Button>
              }
            >
              {failures.map((failure) => (
                <p key={failure}>{failure}</p>
              ))}
            </Banner>
          )}
          <Results label="Command results" results={results} row={itemRow} />
          {items.length === 0 && loading.length === 0 && (
            <StateLine className={palette.note}>No matching commands, tasks or files.</StateLine>
          )}
          {truncated && <p className={palette.footer}>File index limited to 5,000 files.</p>}
        </>
      )}
    </Modal>
  );
}

/**
 * flushSync makes React finish the closing before it returns. With an ordinary update the menu
 * could still be there when the command sets the focus, and would take it away again afterwards.
 * For an unavailable item the menu stays open, with the reason in its row.
 */
function choose(item: AppCommand): void {
  // The menu gives the focus back before the command takes it.
  if (!item.unavailable?.()) flushSync(close);
  // Reached for unavailable items too; the check above decides about the closing alone.
  void executeCommand(item);
}

function itemRow(item: AppCommand) {
  // Asked anew whenever the row is drawn. A reason takes the place of the detail, which otherwise
  // only tasks have: one that is both archived and pinned reads "Archived · Pinned".
  const reason = item.unavailable?.();
  return {
    label: item.label,
    title: item.label,
    detail: reason ?? (item.kind === 'task' && item.aliases?.join(' · ')),
    'aria-disabled': reason ? true : undefined,
    shortcut: shortcutHint(item),
    trailing: <small className={styles.kind}>{item.kind}</small>,
  };
}
