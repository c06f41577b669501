/*
 * Lists the sources in labelled groups, with the titles, subtitles and remove actions that
 * `useSources` supplies. It keeps no state of its own.
 */
import { X } from 'lucide-react';
import { IconButton, MenuSectionLabel, SectionHeader, StateLine } from '#ui/kit';
import { type SourceItem, useSources } from '../sources/use-sources';
import styles from './panel.module.css';

/**
 * The order here is the order on screen. `as const` keeps the keys literal, so that `groups[key]`
 * is checked by type.
 */
const GROUPS = [
  ['files', 'Files'],
  ['skills', 'Skills'],
  ['memory', 'Memory'],
  ['mcp', 'MCP servers'],
  ['github', 'GitHub'],
] as const;

/**
 * Groups without entries are left out, heading included; the empty message depends on the whole
 * list.
 */
export function SourcesSection() {
  const { sources, groups } = useSources();
  return (
    <section>
      <SectionHeader label="Sources" />
      {sources.length === 0 && <StateLine>No sources yet</StateLine>}
      {GROUPS.filter(([key]) => groups[key].length > 0).map(([key, label]) => (
        <div key={key} className={styles.group}>
          <MenuSectionLabel>{label}</MenuSectionLabel>
          <ul className="stack" data-gap="0" aria-label={label}>
            {groups[key].map((source) => (
              <Source key={source.id} {...source} />
            ))}
          </ul>
        </div>
      ))}
    </section>
  );
}

/**
 * The remove button appears only for a source that brings `onRemove`.
 */
function Source({ title, subtitle, onRemove }: SourceItem) {
  return (
    <li className={`inline ${styles.source}`}>
      <span className="truncate" title={title}>
        {title}
      </span>
      <span className="caption truncate grow" title={subtitle}>
        <code>{subtitle}</code>
      </span>
      {onRemove && <IconButton icon={X} size="sm" label={`Remove ${title}`} onClick={onRemove} />}
    </li>
  );
}
