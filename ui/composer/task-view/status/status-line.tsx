/*
 * Renders the configured slots, in their configured order, as a row of badges. For each slot the
 * matching function in SLOTS turns the facts into a chip or null, and applyFormat writes the label
 * from the chip's values. When no slot has anything to show, the row reads idle.
 */
import { DEFAULT_STATUSLINE_CONFIG } from '#bridge';
import { Badge } from '#ui/kit';
import { type Chip, SLOTS } from './slots';
import styles from './status.module.css';
import { useStatusFacts } from './use-status-facts';

/** The chips that the user's statusline.md asks for. */
export function StatusLine() {
  const facts = useStatusFacts();
  const { slots, formats, source } = facts.config;
  const chips = slots.flatMap((slot) => {
    const chip = SLOTS[slot](facts);
    if (!chip) return [];
    // A format that yields empty text gives way to the default one, so a chip does not appear
    // blank.
    const label = applyFormat(formats[slot], chip) || applyFormat(DEFAULT_STATUSLINE_CONFIG.formats[slot], chip);
    return <Slot key={slot} label={label} {...chip} />;
  });
  return (
    // biome-ignore lint/a11y/useSemanticElements: a row of chips is no set of form fields
    <div role="group" aria-label="Oskavel status line" className={styles.statusLine}>
      {chips.length > 0 ? chips : <i className="caption">idle</i>}
      {source === 'user' && (
        <span className="caption push" title="Loaded from userData/statusline.md">
          custom
        </span>
      )}
    </div>
  );
}

function Slot({ label, tooltip, tone, onClick }: Chip & { label: string }) {
  const badge = (
    <Badge tone={tone} title={tooltip}>
      {label}
    </Badge>
  );
  if (!onClick) return badge;
  return (
    <button type="button" onClick={onClick}>
      {badge}
    </button>
  );
}

/**
 * With percent at 42, "{percent}%" becomes "42%". Unknown names and undefined values turn into
 * nothing, while 0 is kept. The own-property check stops a name such as constructor from reaching
 * an inherited member.
 */
function applyFormat(template: string, { values }: Chip): string {
  return template.replace(/\{(\w+)\}/g, (_, name) => String((Object.hasOwn(values, name) ? values[name] : null) ?? ''));
}
