/*
 * Lists a repository's branches in a popover, where the user can filter them, switch to one or
 * create one. The list loads for the folder it is given, and a choice goes up through onChoose to
 * one action that asks the bridge, reports the result, closes the popover and tells the owner.
 * While that action runs, while an answer streams or without a folder, the branch rows and the
 * Create button are disabled. A failed action ends in an error toast and leaves the popover open
 * for another try.
 */
import { Check, GitBranch, Plus, Search } from 'lucide-react';
import { type RefObject, useEffect, useRef, useState } from 'react';
import { type BranchListEntry, errorMessage } from '#bridge';
import {
  Button,
  Icon,
  ListRow,
  MenuSectionLabel,
  MenuSeparator,
  PopoverMenu,
  StateLine,
  showInvisible,
  TextField,
} from '#ui/kit';
import { dataOf, toast, useChatStore } from '#ui/state';
import { useOneAtATime } from '../actions';
import styles from './environment.module.css';

export interface PopoverProps {
  open: boolean;
  onClose(): void;
  anchorRef: RefObject<HTMLElement | null>;
}

const report = (error: unknown) => toast.error(`Error: ${errorMessage(error)}`);

export function BranchPickerPopover({ cwd, onChanged, ...popover }: PopoverProps & { cwd: string; onChanged(): void }) {
  const isStreaming = useChatStore((chat) => chat.isStreaming);
  const { busy, run } = useOneAtATime(report);

  // Throws when the request fails, so the success toast, the closing and the refresh are skipped,
  // and run hands the error to report.
  async function change(name: string, create: boolean): Promise<void> {
    const send = create ? window.api.review.createBranch : window.api.review.checkout;
    // The folder goes with the request, so the change lands in the repository whose branches were
    // listed.
    await dataOf(send({ name, cwd }), 'Branch action failed');
    // A branch name may hold characters that do not show or that reorder the text, so it is made
    // visible first.
    toast.success(`${create ? 'Created and switched to' : 'Switched to'} ${showInvisible(name)}`);
    popover.onClose();
    onChanged();
  }

  return (
    <PopoverMenu {...popover} role="dialog" ariaLabel="Branches" width={380} autoFocus={false}>
      <Branches
        cwd={cwd}
        // An empty folder would mean the application's own, which may be another repository.
        disabled={busy || isStreaming || !cwd}
        onChoose={(name, create) => run(() => change(name, create))}
      />
    </PopoverMenu>
  );
}

interface BranchesProps {
  cwd: string;
  disabled: boolean;
  onChoose(name: string, create: boolean): void;
}

function Branches({ cwd, disabled, onChoose }: BranchesProps) {
  const search = useRef<HTMLInputElement>(null);
  const branches = useBranches(cwd);
  const [filter, setFilter] = useState('');
  // Null shows the row that offers a new branch; any string, also an empty one, shows the form.
  const [newName, setNewName] = useState<string | null>(null);
  // Undefined until the branches are there, which keeps loading apart from an empty result. Case
  // is ignored: "MAI" finds "main". An empty filter keeps every branch.
  const shown = branches?.filter(({ name }) => name.toLowerCase().includes(filter.toLowerCase()));

  function switchTo(name: string): void {
    // The row is about to be disabled, and would drop the focus.
    search.current?.focus();
    onChoose(name, false);
  }

  return (
    <>
      <TextField
        ref={search}
        autoFocus
        icon={Search}
        aria-label="Search branches"
        placeholder="Search branches"
        className={styles.inset}
        value={filter}
        onChange={setFilter}
      />
      <MenuSectionLabel>Branches</MenuSectionLabel>
      <div className={styles.branches}>
        {!shown && <StateLine state="loading">Loading…</StateLine>}
        {shown?.length === 0 && <StateLine>{filter ? 'No matches' : 'No branches'}</StateLine>}
        {shown?.map(({ name, current, upstream }) => (
          <ListRow
            key={name}
            icon={GitBranch}
            label={showInvisible(name)}
            title={showInvisible(upstream ? `Tracks ${upstream}` : name)}
            selected={current}
            trailing={current && <Icon icon={Check} size="sm" className="push" />}
            disabled={disabled}
            onClick={() => switchTo(name)}
          />
        ))}
      </div>
      <MenuSeparator />
      {newName === null ? (
        <ListRow icon={Plus} label="Create and checkout new branch…" onClick={() => setNewName('')} />
      ) : (
        <form
          className={`inline ${styles.inset}`}
          onSubmit={(event) => {
            // Without this the browser would submit the form itself and load the page anew.
            event.preventDefault();
            // The Create button is disabled while the action runs, so the focus goes to the field
            // before that.
            event.currentTarget.querySelector('input')?.focus();
            // " feat/x " becomes "feat/x". A blank name does not get here, because a disabled
            // submit button also stops Enter.
            onChoose(newName.trim(), true);
          }}
        >
          <TextField
            autoFocus
            aria-label="New branch name"
            placeholder="branch-name"
            className="grow"
            value={newName}
            onChange={setNewName}
          />
          <Button type="submit" variant="primary" disabled={disabled || !newName.trim()}>
            Create
          </Button>
        </form>
      )}
    </>
  );
}

/** Undefined while they load. */
function useBranches(cwd: string): BranchListEntry[] | undefined {
  // The branches are kept with their folder, so a list can be told from one that was loaded for
  // another folder.
  const [loaded, setLoaded] = useState<{ cwd: string; branches: BranchListEntry[] }>();
  useEffect(() => {
    if (!cwd) return;
    // Cleared when the folder changes or the popover's content goes away. An answer that comes
    // after that is dropped, and so is its error.
    let current = true;
    dataOf(window.api.review.branches({ cwd }), 'Could not list branches').then(
      ({ branches }) => current && setLoaded({ cwd, branches }),
      (error) => {
        if (!current) return;
        report(error);
        // An empty list ends the loading line, which would otherwise stay after a failure.
        setLoaded({ cwd, branches: [] });
      },
    );
    return () => {
      current = false;
    };
  }, [cwd]);
  // Right after a change of folder the state still holds the old list. This hides it in that same
  // render, before the effect has asked for the new one.
  return loaded?.cwd === cwd ? loaded.branches : undefined;
}
