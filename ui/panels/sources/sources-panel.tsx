/*
 * Lists what feeds the conversation, in groups of files, skills, memory and MCP servers.
 * `useSources` supplies the groups, and each item brings its own removal callback if it has one.
 * With every group empty, a hint with a button to attach files takes the place of the list.
 */
import { Layers, X } from 'lucide-react';
import { type SourceItem, useSources } from '#ui/git';
import { Badge, Button, IconButton, SectionHeader } from '#ui/kit';
import { pickAndAttachFiles } from '#ui/state';
import { BodyScroller } from '../tool-panel/body';
import { PanelEmptyState } from '../tool-panel/empty-state';
import styles from './sources.module.css';

/**
 * MCP items have no entry here and get their badge from the fallback in `SourceRow`.
 */
const KIND_BADGES: Partial<Record<SourceItem['kind'], string>> = { file: 'FILE', skill: 'SKILL', memory: 'MEM' };

export function SourcesPanel() {
  const { files, skills, memory, mcp } = useSources().groups;
  // The keys serve as headings, and their order here is the order on screen. Empty groups are
  // dropped, so three files and nothing else give the single heading `Files (3)`.
  const groups = Object.entries({ Files: files, Skills: skills, Memory: memory, 'MCP servers': mcp }).filter(
    ([, items]) => items.length > 0,
  );

  if (groups.length === 0) {
    return (
      <PanelEmptyState
        icon={Layers}
        title="No sources yet"
        body="Attach files, enable a skill, pin a memory, or connect an MCP server to see them here."
        action={
          <Button variant="secondary" onClick={() => pickAndAttachFiles()}>
            Attach file…
          </Button>
        }
      />
    );
  }
  return (
    <BodyScroller className={styles.groups}>
      {groups.map(([label, items]) => (
        <section key={label}>
          <SectionHeader label={`${label} (${items.length})`} />
          <ul className="stack" data-gap="0">
            {items.map((item) => (
              <SourceRow key={item.id} {...item} />
            ))}
          </ul>
        </section>
      ))}
    </BodyScroller>
  );
}

/**
 * An item without `onRemove` gets no remove button.
 */
function SourceRow({ kind, title, subtitle, onRemove }: SourceItem) {
  return (
    <li className={`inline ${styles.source}`}>
      <Badge className={styles.kind}>{KIND_BADGES[kind] ?? 'MCP'}</Badge>
      <div className="grow">
        <p className="truncate" title={title}>
          {title}
        </p>
        {subtitle && (
          <p className="caption truncate" title={subtitle}>
            {subtitle}
          </p>
        )}
      </div>
      {onRemove && <IconButton icon={X} size="sm" label={`Remove ${title}`} onClick={() => onRemove()} />}
    </li>
  );
}
