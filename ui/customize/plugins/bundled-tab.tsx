/*
 * Lists the bundled plugins that are missing from the installed set and installs one through
 * `onInstall`. The list is read on mount and again after each successful install, so a plugin
 * leaves it by a fresh answer, not by being removed here.
 */
import { useCallback, useEffect, useState } from 'react';
import type { PluginManifest } from '#bridge';
import { Button, StateLine } from '#ui/kit';
import { request } from '#ui/state';
import { Tag } from '../parts/labels';
import { Offer } from '../parts/offer';

export function BundledTab({ busy, onInstall }: { busy: boolean; onInstall(id: string): Promise<boolean> }) {
  const [missing, setMissing] = useState<PluginManifest[]>();
  const [loading, setLoading] = useState(true);

  const load = useCallback(async () => {
    setLoading(true);
    const answer = await request(window.api.plugins.listBundledAvailable());
    // A failed answer keeps the previous list. If the first one fails, `missing` stays undefined,
    // so the line that says nothing is missing does not appear either.
    if (answer.success) setMissing(answer.data);
    setLoading(false);
  }, []);
  // `load` keeps its identity, so this runs on mount only. `void` keeps the promise from being
  // returned as a cleanup.
  useEffect(() => void load(), [load]);

  async function install(id: string) {
    if (await onInstall(id)) await load();
  }

  return (
    <>
      <p className="hint">
        Bundled plugins ship with Oskavel. Anything you removed earlier appears here so you can re-install it without
        rebuilding the app.
      </p>
      {loading && <StateLine state="loading">Loading…</StateLine>}
      {!loading && missing?.length === 0 && (
        <StateLine fill>No bundled plugins are missing from the installed set.</StateLine>
      )}
      {missing?.map(({ id, name, version, category, description }) => (
        <Offer
          key={id}
          name={name}
          tags={
            <>
              <Tag>{`v${version}`}</Tag>
              {category && <Tag>{category}</Tag>}
            </>
          }
          description={description}
          button={
            <Button variant="secondary" disabled={busy} onClick={() => install(id)}>
              Install
            </Button>
          }
        />
      ))}
    </>
  );
}
