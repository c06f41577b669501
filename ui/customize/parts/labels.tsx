import { Badge } from '#ui/kit';
import styles from './parts.module.css';

/** A badge for a text of any length. */
export function Tag({ title, children }: { title?: string; children: string }) {
  return (
    <Badge className={styles.tag} title={title ?? children}>
      <span className="truncate">{children}</span>
    </Badge>
  );
}

export function PluginTag({ pluginId }: { pluginId: string }) {
  return <Tag title={`From plugin: ${pluginId}`}>{`plugin: ${pluginId}`}</Tag>;
}

/** A path, an address or a command, cut to one line. */
export function CodeLine({ children }: { children: string }) {
  return (
    <p className="caption truncate" title={children}>
      <code>{children}</code>
    </p>
  );
}
