/*
 * Lists the installed plugins by category, each with a switch and a row that opens its details.
 * The plugins store holds the list, which is filled by a load on mount and afterwards by change
 * events from the back end. The column itself remembers only which plugin is selected and whether
 * the install flow is open. Plugins whose category is missing or blank are grouped under "Other".
 */
import { useEffect, useState } from 'react';
import type { LoadedPlugin } from '#bridge';
import { Button, counted, ListRow, SectionHeader, Switch } from '#ui/kit';
import { ColumnBody, NoRows, SwitchedRow } from '../parts/column';
import { Tag } from '../parts/labels';
import { byCategory } from '../parts/lists';
import { DetailDrawer } from './detail-drawer';
import { InstallPluginFlow } from './install-plugin-flow';
import styles from './plugins.module.css';
import { usePluginsStore } from './plugins-store';

export function PluginsColumn() {
  const { plugins, error, loadPlugins, setPluginsFromEvent } = usePluginsStore();
  const [selectedId, setSelectedId] = useState<string>();
  const [installing, setInstalling] = useState(false);
  // The value returned by `onChanged` serves as the effect's cleanup, so the subscription ends
  // with the column. Both store functions are created once, so the effect does not run again on
  // later renders.
  useEffect(() => {
    void loadPlugins();
    return window.api.plugins.onChanged(setPluginsFromEvent);
  }, [loadPlugins, setPluginsFromEvent]);

  // Only the id is kept in state. Looking the plugin up on each render gives the open drawer the
  // current record after a reload or an event.
  const selected = plugins.find(({ manifest }) => manifest.id === selectedId);
  // A plugin that is removed and installed again must not open its drawer again.
  if (selectedId !== undefined && !selected) setSelectedId(undefined);

  const bar = (
    <>
      <span className="hint grow">{counted(plugins.length, 'plugin')}</span>
      <Button variant="secondary" title="Install a plugin" onClick={() => setInstalling(true)}>
        + Install
      </Button>
    </>
  );
  return (
    <ColumnBody bar={bar}>
      {plugins.length === 0 && (
        <NoRows error={error} onRetry={loadPlugins}>
          No plugins installed yet.
        </NoRows>
      )}
      {byCategory(plugins, ({ manifest }) => manifest.category?.trim() || 'Other').map(([category, group]) => (
        <section key={category}>
          <SectionHeader heading="h3" label={category} />
          <ul className="stack" data-gap="0">
            {group.map((plugin) => (
              <PluginRow key={plugin.manifest.id} plugin={plugin} onOpen={() => setSelectedId(plugin.manifest.id)} />
            ))}
          </ul>
        </section>
      ))}
      {selected && <DetailDrawer plugin={selected} onClose={() => setSelectedId(undefined)} />}
      {installing && <InstallPluginFlow onClose={() => setInstalling(false)} />}
    </ColumnBody>
  );
}

function PluginRow({ plugin: { manifest, enabled, surfaceCounts }, onOpen }: { plugin: LoadedPlugin; onOpen(): void }) {
  // Reading the actions through `getState()` does not subscribe the row, which gets its data from
  // the column.
  const { enable, disable } = usePluginsStore.getState();
  // The new names become the nouns handed to `counted`. With 2 skills, 0 slash commands and 1
  // connector, the entries are skill 2, command 0 and connector 1. The zero is dropped and the
  // other two are joined in that order.
  const { skills: skill, slashCommands: command, connectors: connector } = surfaceCounts;
  const counts = Object.entries({ skill, command, connector })
    .filter(([, count]) => count > 0)
    .map(([noun, count]) => counted(count, noun));
  return (
    <SwitchedRow>
      <Switch
        aria-label={manifest.name}
        title={enabled ? 'Disable' : 'Enable'}
        checked={enabled}
        onChange={(on) => (on ? enable : disable)(manifest.id)}
      />
      <ListRow
        label={manifest.name}
        trailing={<Tag>{`v${manifest.version}`}</Tag>}
        detail={
          <span className={styles.summary}>
            <span className="truncate">{manifest.description}</span>
            <span className="truncate">{counts.join(' · ')}</span>
          </span>
        }
        onClick={onOpen}
      />
    </SwitchedRow>
  );
}
