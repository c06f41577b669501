/*
 * Shows one plugin's manifest facts and asset counts in a drawer and lets the user remove the
 * plugin. The data comes in whole through `plugin`, so nothing is loaded here. Removal asks for
 * confirmation first, then goes through the plugins store, which reports the outcome and reloads
 * the list, and `onClose` follows. The rows are built by a helper that leaves out facts with no
 * value.
 */
import { useState } from 'react';
import type { LoadedPlugin } from '#bridge';
import { Button, confirmAction } from '#ui/kit';
import { Drawer } from '../parts/flow';
import { Tag } from '../parts/labels';
import styles from './plugins.module.css';
import { usePluginsStore } from './plugins-store';

export function DetailDrawer({ plugin, onClose }: { plugin: LoadedPlugin; onClose(): void }) {
  const { manifest, rootPath, surfaceCounts } = plugin;
  const { id, name, version, description } = manifest;
  const [removing, setRemoving] = useState(false);

  async function remove() {
    // Declining ends here, before the button turns busy or anything reaches the store.
    if (!(await confirmAction(`Remove plugin "${name}"? Files on disk will be deleted.`))) return;
    setRemoving(true);
    // The store action toasts its own failure and waits for the list to reload, so no result is
    // read here. The drawer closes after that reload.
    await usePluginsStore.getState().remove(id);
    onClose();
  }

  return (
    <Drawer
      width={440}
      aria-label={name}
      title={
        <span className="inline wrap">
          {name}
          <Tag>{`v${version}`}</Tag>
        </span>
      }
      onClose={onClose}
      footer={
        <>
          <Button variant="danger" busy={removing} onClick={remove}>
            Remove
          </Button>
          <Button variant="secondary" className="push" onClick={onClose}>
            Close
          </Button>
        </>
      }
    >
      {description && <p className="break">{description}</p>}
      <dl className={styles.facts}>
        <Fact term="ID" value={id} className="mono break" />
        <Fact term="Author" value={manifest.author} />
        <Fact term="Category" value={manifest.category} />
        <Fact term="Homepage" value={manifest.homepage} />
        <Fact term="Path" value={rootPath} className="mono truncate" />
      </dl>
      <h2 className="label">Bundled assets</h2>
      <dl className={styles.facts}>
        <Fact term="Skills:" value={String(surfaceCounts.skills)} />
        <Fact term="Slash commands:" value={String(surfaceCounts.slashCommands)} />
        <Fact term="Connectors:" value={String(surfaceCounts.connectors)} />
      </dl>
    </Drawer>
  );
}

function Fact({ term, value, className = 'break' }: { term: string; value?: string; className?: string }) {
  // Undefined and the empty string both drop the whole row, term included. The asset counts are
  // passed as strings, so a count of 0 arrives as "0", which is truthy, and its row stays.
  if (!value) return null;
  return (
    <>
      <dt className="hint">{term}</dt>
      <dd className={className} title={value}>
        {value}
      </dd>
    </>
  );
}
