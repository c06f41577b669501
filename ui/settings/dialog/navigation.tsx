/*
 * Draws the choice of a settings page, as groups with vertical tabs or as a single select for
 * narrow windows. Neither form keeps the choice itself: both are given the active page and report
 * another through `onSelect`. Arrow keys find their target in the page lists and then focus its
 * element by an id built here. The extensions group also gets links that close the settings and
 * open a customize column.
 */
import { Fragment, type KeyboardEvent, useEffect } from 'react';
import { claimKey, Link, ListRow, Select, takesKey } from '#ui/kit';
import {
  CUSTOMIZE_COLUMNS,
  type CustomizeColumn,
  SETTINGS_GROUPS,
  SETTINGS_LEAVES,
  type SettingsGroupId,
  type SettingsLeaf,
  type SettingsLeafId,
  useUiStore,
} from '#ui/state';
import styles from './settings-dialog.module.css';

interface NavigationProps {
  active: SettingsLeaf;
  onSelect(id: SettingsLeafId): void;
}

/**
 * The dialog labels its panel with this id, so the tab element must carry the same one.
 */
export const tabId = (id: SettingsLeafId) => `settings-tab-${id}`;
const groupId = (id: SettingsGroupId) => `settings-group-${id}`;
const pagesOf = (group: SettingsGroupId) => SETTINGS_LEAVES.filter((page) => page.group === group);

/** Where an arrow key leads in a list that wraps. */
function neighbour<Item>(items: readonly Item[], index: number, key: string): Item | undefined {
  // With three items, ArrowDown at index 2 gives (2 + 1) % 3 = 0, the first. ArrowUp at index 0
  // reads at(-1), the last. Other keys give undefined.
  if (key === 'ArrowDown') return items[(index + 1) % items.length];
  if (key === 'ArrowUp') return items.at(index - 1);
}

/** The groups, with the pages of the active one under it. */
export function PageList({ active, onSelect }: NavigationProps) {
  // Moves the focus alone. A click on the row is what opens the first page of its group.
  function moveAmongGroups(event: KeyboardEvent, index: number) {
    const next = takesKey(event) && neighbour(SETTINGS_GROUPS, index, event.key);
    if (!next) return;
    claimKey(event);
    document.getElementById(groupId(next.id))?.focus();
  }

  return (
    <div>
      {SETTINGS_GROUPS.map(({ id, label }, index) => (
        <Fragment key={id}>
          <ListRow
            id={groupId(id)}
            label={label}
            aria-expanded={id === active.group}
            onClick={() => onSelect(pagesOf(id)[0]?.id ?? active.id)}
            onKeyDown={(event) => moveAmongGroups(event, index)}
          />
          {id === active.group && (
            <div className={styles.group}>
              <PageTabs active={active} onSelect={onSelect} />
              {id === 'extensions' && <ManageLinks />}
            </div>
          )}
        </Fragment>
      ))}
    </div>
  );
}

function PageTabs({ active, onSelect }: NavigationProps) {
  const pages = pagesOf(active.group);

  useEffect(() => {
    // The active page can change from outside the list. With 'nearest' nothing scrolls if the tab
    // is already in view.
    document.getElementById(tabId(active.id))?.scrollIntoView({ block: 'nearest' });
  }, [active.id]);

  function moveAmongPages(event: KeyboardEvent) {
    // Counts from the active page, not from the focused element. The two agree because a move
    // below selects a tab and focuses it, and only the active tab can be reached with Tab.
    const index = pages.findIndex(({ id }) => id === active.id);
    // Home and End are looked up first, and any other key falls through to the arrows.
    const next = { Home: pages[0], End: pages.at(-1) }[event.key] ?? neighbour(pages, index, event.key);
    if (!next || !takesKey(event)) return;
    claimKey(event);
    onSelect(next.id);
    // The tabs of the whole group are already drawn, so the next one can take the focus at once,
    // even while its tabIndex is still -1.
    document.getElementById(tabId(next.id))?.focus();
  }

  return (
    <div role="tablist" aria-label="Settings sections" aria-orientation="vertical" onKeyDown={moveAmongPages}>
      {pages.map(({ id, label }) => (
        <ListRow
          key={id}
          id={tabId(id)}
          role="tab"
          size="sm"
          label={label}
          selected={id === active.id}
          tabIndex={id === active.id ? 0 : -1}
          onClick={() => onSelect(id)}
        />
      ))}
    </div>
  );
}

/** The same choice in a narrow window. */
export function PageSelect({ active, onSelect }: NavigationProps) {
  return (
    <>
      <Select aria-label="Settings section" value={active.id} onChange={onSelect}>
        {SETTINGS_GROUPS.map((group) => (
          <optgroup key={group.id} label={group.label}>
            {pagesOf(group.id).map(({ id, label }) => (
              <option key={id} value={id}>
                {label}
              </option>
            ))}
          </optgroup>
        ))}
      </Select>
      {active.group === 'extensions' && <ManageLinks />}
    </>
  );
}

function ManageLinks() {
  function manage(column: CustomizeColumn) {
    // Read at the click, so the links do not subscribe to the store.
    const { closeSettings, openCustomize } = useUiStore.getState();
    closeSettings();
    openCustomize(column);
  }

  return (
    <div className={styles.links}>
      {CUSTOMIZE_COLUMNS.map((column) => (
        <Link key={column} size="sm" onClick={() => manage(column)}>
          Manage {column}
        </Link>
      ))}
    </div>
  );
}
