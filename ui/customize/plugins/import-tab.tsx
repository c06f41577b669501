/*
 * Offers the skill bundles found on this machine for import. The scan state lives in the import
 * store, so opening the tab again shows the earlier result at once, and the tab starts a scan by
 * itself only when there is no result and none is running. While a scan runs, its loading line
 * replaces both the bundle list and the empty message. Each bundle is handed to its own offer
 * together with `onImported`.
 */
import { useEffect } from 'react';
import { Button, Card, StateLine } from '#ui/kit';
import { BundleOffer } from './bundle-offer';
import { useCcImportStore } from './import-store';

export function ImportTab({ onImported }: { onImported(): void }) {
  const { discovered, loading, refresh, pickExtraRootAndRefresh } = useCcImportStore();
  useEffect(() => {
    // Reading the store here, not the values of the render, lets the effect run once on mount with
    // no dependencies. An empty array is truthy, so a scan that found nothing is not repeated.
    const store = useCcImportStore.getState();
    if (!store.discovered && !store.loading) void store.refresh();
  }, []);

  return (
    <>
      <div className="inline">
        <p className="hint grow">
          Oskavel can adopt Claude Code skill bundles stored on this machine and install them as Oskavel plugins. Each
          bundle's skills appear in the Skills column namespaced as <code>{'<plugin>:<skill>'}</code>.
        </p>
        <Button variant="secondary" title="Re-scan disk" busy={loading} onClick={() => refresh()}>
          {loading ? 'Scanning…' : '↻ Refresh'}
        </Button>
        <Button
          variant="secondary"
          title="Add another root to scan"
          disabled={loading}
          onClick={pickExtraRootAndRefresh}
        >
          + Add root
        </Button>
      </div>
      <Card className="stack" data-gap="2">
        <h2 className="label">What you're getting</h2>
        <p className="hint">
          Skill bodies (the SKILL.md prompt instructions) work out of the box. Skills that shell out — e.g.{' '}
          <code>docx</code>, <code>pdf</code>, <code>pptx</code>, <code>xlsx</code> — call external tools like{' '}
          <code>pandoc</code>, <code>python</code>, and <code>extract-text</code>. Install those separately if you want
          the full skill behaviour. Built-in Claude Code skills bundled inside <code>claude.exe</code> (verify,
          code-review, simplify, run, …) live inside the binary and aren't importable; Oskavel ships its own equivalents
          under <code>resources/skills/</code>.
        </p>
      </Card>
      {loading && <StateLine state="loading">Scanning…</StateLine>}
      {!loading && discovered?.length === 0 && (
        <StateLine fill>
          No Claude Code skill bundles found on disk. They normally live under{' '}
          <code>{'%APPDATA%\\Claude\\local-agent-mode-sessions\\skills-plugin\\'}</code> on Windows. Use "+ Add root" if
          your bundle is elsewhere.
        </StateLine>
      )}
      {!loading &&
        discovered?.map((bundle) => <BundleOffer key={bundle.sourcePath} bundle={bundle} onImported={onImported} />)}
    </>
  );
}
