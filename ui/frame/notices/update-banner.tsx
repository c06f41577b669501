/*
 * Follows an update through two back-end events, from the start of its download to its end, and
 * offers the restart only after the second.
 */
import { useEffect, useState } from 'react';
import { Banner, Button } from '#ui/kit';
import { request } from '#ui/state';

export function UpdateBanner() {
  const [update, setUpdate] = useState<{ version: string | null; downloaded: boolean; dismissed?: boolean }>();

  // An update is announced when its download begins. Until that ends, a restart would install nothing.
  useEffect(() => window.api.update.onAvailable(({ version }) => setUpdate({ version, downloaded: false })), []);
  // The version announced first wins, and the later one fills in when that was null. The new
  // object carries no dismissed flag, so a banner dismissed during the download comes back when it
  // ends.
  useEffect(
    () =>
      window.api.update.onDownloaded(({ version }) =>
        setUpdate((announced) => ({ version: announced?.version ?? version, downloaded: true })),
      ),
    [],
  );

  if (!update || update.dismissed) return null;
  const restart = (
    <Button variant="secondary" size="sm" onClick={() => request(window.api.update.restart())}>
      Restart
    </Button>
  );
  return (
    <Banner actions={update.downloaded && restart} onDismiss={() => setUpdate({ ...update, dismissed: true })}>
      Update available{update.version && ` (v${update.version})`} -{' '}
      {update.downloaded ? 'restart to install.' : 'downloading…'}
    </Banner>
  );
}
