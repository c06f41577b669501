/*
 * Groups the store's broken links by target and draws a button for each target, sorted by name,
 * beside a count of the targets. A click only hands the target to `onPick`; the button goes once
 * the store no longer lists a link to it.
 */
import { Badge, Button } from '#ui/kit';
import { useMemoryStore } from '#ui/state';
import styles from './memory.module.css';

/** The link targets of the default project that no memory answers yet. */
export function MemoryLinkGraph({ onPick }: { onPick(target: string): void }) {
  const links = useMemoryStore((memory) => memory.brokenLinks);
  const referrers = new Map<string, string[]>();
  // A `from` that repeats is added again, so the number on a button counts links rather than
  // distinct memories. Two entries for `foo` give the label `[[foo]] ×2`.
  for (const { target, from } of links) referrers.set(target, [...(referrers.get(target) ?? []), from]);
  if (referrers.size === 0) return null;

  return (
    <section className={styles.toWrite} aria-label="To write">
      <div className="inline" data-gap="4">
        <h3 className="hint">To write</h3>
        <Badge variant="count">{referrers.size}</Badge>
      </div>
      <div className="inline wrap" data-gap="6">
        {[...referrers]
          .sort(([a], [b]) => a.localeCompare(b))
          .map(([target, names]) => (
            <Button
              key={target}
              variant="secondary"
              size="sm"
              title={`Referenced by: ${names.join(', ')}`}
              onClick={() => onPick(target)}
            >
              <code className="truncate">
                [[{target}]]{names.length > 1 && ` ×${names.length}`}
              </code>
            </Button>
          ))}
      </div>
    </section>
  );
}
