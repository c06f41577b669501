/*
 * Lets the user install a plugin in one of four ways, one per tab. The directory, manifest and
 * bundled tabs send their request through `attempt`, which drives the shared `busy` and `error`
 * state, while the import tab works through its own store and only reports back. A directory,
 * manifest or Claude Code import closes the flow when it succeeds. A bundled install leaves it
 * open.
 */
import { useState } from 'react';
import type { IpcResult } from '#bridge';
import { Button, Segmented, TextArea, useIsShown } from '#ui/kit';
import { request, toast } from '#ui/state';
import { Flow } from '../parts/flow';
import { BundledTab } from './bundled-tab';
import { ImportTab } from './import-tab';
import { MANIFEST_PLACEHOLDER, pastedManifest } from './pasted-manifest';
import { usePluginsStore } from './plugins-store';

/**
 * `as const` keeps the values as literals, so `Tab` below is a union of exactly these four
 * strings. A new entry also needs its own branch in the body of the flow.
 */
const TABS = [
  { value: 'directory', label: 'From directory' },
  { value: 'manifest', label: 'Paste manifest' },
  { value: 'bundled', label: 'Bundled catalog' },
  { value: 'cc-import', label: 'From Claude Code' },
] as const;

type Tab = (typeof TABS)[number]['value'];

export function InstallPluginFlow({ initialTab = 'directory', onClose }: { initialTab?: Tab; onClose(): void }) {
  const [tab, setTab] = useState(initialTab);
  // The text is held here because the manifest tab unmounts when another tab is chosen. Kept in
  // the tab itself, the typed manifest would be lost.
  const [manifestText, setManifestText] = useState(MANIFEST_PLACEHOLDER);
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string>();
  const isShown = useIsShown();
  // This runs after an awaited install, when the user may already have left the flow, so `onClose`
  // is called only if the flow is still shown.
  const close = () => isShown() && onClose();

  /** Waits for an install, and shows its failure. */
  async function attempt<Data>(sent: Promise<IpcResult<Data>>): Promise<IpcResult<Data>> {
    setBusy(true);
    setError(undefined);
    // The request is already under way when it arrives here, since callers pass a promise and not
    // a function.
    const answer = await request(sent);
    setBusy(false);
    // The error line needs a visible flow. If it is gone by now, the failure becomes a toast.
    if (!answer.success) (isShown() ? setError : toast.error)(answer.error);
    return answer;
  }

  async function installDirectory() {
    // The store toasts the success itself, so none is added here. A picker that yields no
    // directory comes back as a failure and shows as "No directory selected".
    if ((await attempt(usePluginsStore.getState().pickDirectoryAndInstall())).success) close();
  }

  async function installManifest() {
    const pasted = pastedManifest(manifestText);
    // Text that cannot be read as a manifest stops here, before `busy` is set or anything is sent.
    if ('error' in pasted) return setError(pasted.error);
    const answer = await attempt(window.api.plugins.installFromManifest(pasted.value.manifest, pasted.value.files));
    if (!answer.success) return;
    toast.success(`Installed plugin "${answer.data.id}"`);
    close();
  }

  // The result goes back to the bundled tab, which gets no error text because `attempt` has
  // already shown it.
  async function installBundled(id: string) {
    const { success } = await attempt(window.api.plugins.installBundled(id));
    if (success) toast.success(`Installed bundled plugin "${id}"`);
    return success;
  }

  // The error line is shared by the tabs, so a message from the tab being left must not stay over
  // the next one.
  function changeTab(next: Tab) {
    setTab(next);
    setError(undefined);
  }

  function changeManifest(text: string) {
    setManifestText(text);
    setError(undefined);
  }

  return (
    <Flow
      title="Install plugin"
      navigation={
        <div className="inline">
          <Segmented tablist label="Way to install" options={TABS} value={tab} onChange={changeTab} />
        </div>
      }
      error={error}
      onClose={onClose}
      footer={
        <>
          <Button variant="secondary" onClick={onClose}>
            Close
          </Button>
          {tab === 'manifest' && (
            <Button variant="primary" busy={busy} onClick={installManifest}>
              {busy ? 'Installing…' : 'Install'}
            </Button>
          )}
        </>
      }
    >
      {tab === 'directory' && <DirectoryTab busy={busy} onPick={installDirectory} />}
      {tab === 'manifest' && <ManifestTab text={manifestText} onChange={changeManifest} />}
      {tab === 'bundled' && <BundledTab busy={busy} onInstall={installBundled} />}
      {tab === 'cc-import' && <ImportTab onImported={close} />}
    </Flow>
  );
}

/**
 * Stateless: `busy` comes from the flow, so the button stays busy while the picker is open and
 * while the install that follows runs.
 */
function DirectoryTab({ busy, onPick }: { busy: boolean; onPick(): void }) {
  return (
    <>
      <p>
        Pick a directory containing a valid <code>plugin.json</code>. Oskavel will copy it into the plugins folder and
        load it immediately.
      </p>
      <p className="hint">
        The directory must contain a top-level <code>plugin.json</code> with at least <code>id</code>, <code>name</code>
        , <code>description</code>, and <code>version</code>. Sibling <code>skills/</code>, <code>slash-commands/</code>
        , and <code>connectors.json</code> are picked up automatically.
      </p>
      <div>
        <Button variant="primary" busy={busy} onClick={onPick}>
          {busy ? 'Picking…' : 'Pick directory'}
        </Button>
      </div>
    </>
  );
}

function ManifestTab({ text, onChange }: { text: string; onChange(text: string): void }) {
  return (
    <>
      <p className="hint">
        Paste a JSON object with the manifest fields. Optionally include a <code>files</code> map keyed by relative
        path; each value becomes a file under the new plugin directory (e.g. <code>skills/foo.md</code>).
      </p>
      <TextArea aria-label="Plugin manifest" mono fill rows={8} value={text} onChange={onChange} />
    </>
  );
}
