/*
 * Shows the name, the version and the data folder, with the notices above them. The two sources
 * are asked once, on mount, and answer in either order; the details wait for both, the notices for
 * neither.
 */
import { useEffect, useState } from 'react';
import { Notices } from './notices';

/** What the main window shows until the interface exists. */
export function PlainPage() {
  const [about, setAbout] = useState<{ name: string; version: string }>();
  const [dataFolder, setDataFolder] = useState<string>();

  useEffect(() => {
    void fetch('/about.json').then(async (response) => setAbout(await response.json()));
    // An answer without success leaves the folder undefined, and the details hidden.
    void window.api.app.getDataDir().then((answer) => answer.success && setDataFolder(answer.data.userData));
  }, []);

  return (
    <>
      <Notices />
      {about && dataFolder && (
        <main>
          <img src="/icon.png" alt="" width={88} height={88} />
          <h1>{about.name}</h1>
          <p>Version {about.version}</p>
          <dl>
            <dt>Data folder</dt>
            <dd>{dataFolder}</dd>
          </dl>
        </main>
      )}
    </>
  );
}
