import type { McpResource } from '#bridge';
import { Button, Link, SectionHeader, StateLine } from '#ui/kit';
import { EMPTY_INVENTORY, request, toast, useMcpStore } from '#ui/state';
import { CodeLine } from '../parts/labels';
import styles from './connectors.module.css';
import { canOpenMcpResourceExternally } from './presentation';

/** The back end asks before it opens a link, and answers this when the user says no. */
const OPEN_REFUSED = 'Open cancelled by user.';

export function ResourceList({ serverId }: { serverId: string }) {
  const inventory = useMcpStore((store) => store.inventories[serverId] ?? EMPTY_INVENTORY);
  const { resources, resourceTemplates: templates, loading, error } = inventory;
  const { loadMoreResources, loadMoreTemplates } = useMcpStore.getState();
  return (
    <div className={styles.resources}>
      {loading && <StateLine state="loading">Loading resources and templates…</StateLine>}
      {error && <StateLine state="error">{error}</StateLine>}
      {!loading && !error && resources.length + templates.length === 0 && (
        <StateLine>This connector exposes no resources or templates.</StateLine>
      )}
      {resources.map((resource, index) => (
        <ResourceLine key={index} serverId={serverId} resource={resource} />
      ))}
      {inventory.nextResourceCursor && (
        <Link size="sm" className={styles.more} onClick={() => loadMoreResources(serverId)}>
          Load more resources
        </Link>
      )}
      {templates.length > 0 && <SectionHeader heading="h3" label="Templates" />}
      {templates.map(({ title, name, uriTemplate }, index) => (
        <div key={index} className={styles.resource}>
          <p className="break">{title || name}</p>
          <p className="caption break">
            <code>{uriTemplate}</code>
          </p>
        </div>
      ))}
      {inventory.nextTemplateCursor && (
        <Link size="sm" className={styles.more} onClick={() => loadMoreTemplates(serverId)}>
          Load more templates
        </Link>
      )}
    </div>
  );
}

function ResourceLine({ serverId, resource: { title, name, uri } }: { serverId: string; resource: McpResource }) {
  async function open() {
    const answer = await request(window.api.mcp.openResource(serverId, uri));
    if (!answer.success && answer.error !== OPEN_REFUSED) toast.error(answer.error);
  }

  return (
    <div className="inline" data-gap="0">
      <div className={styles.resource}>
        <p className="truncate" title={title || name}>
          {title || name}
        </p>
        <CodeLine>{uri}</CodeLine>
      </div>
      <Button size="sm" onClick={() => useMcpStore.getState().readResource(serverId, uri)}>
        Preview
      </Button>
      {canOpenMcpResourceExternally(uri) && (
        <Button size="sm" onClick={open}>
          Open
        </Button>
      )}
    </div>
  );
}
