/*
 * Offers ready-made hooks as cards and turns the clicked one into a stored hook. The click runs
 * under a shared action, which disables all the cards until the store has answered; the new record
 * then goes to the caller, who can open it for editing. The hook bodies are plain strings, so the
 * type checker does not look inside them.
 */
import type { HookEvent, HookRecord } from '#bridge';
import { ChoiceCard, SettingsSection } from '#ui/kit';
import { toast, useHooksStore } from '#ui/state';
import { useAction } from '../controls';
import styles from './hooks.module.css';

interface HookTemplate {
  /** Also the label of a hook that is made from it. */
  id: string;
  label: string;
  /**
   * The hook is created for this event whichever tab is open.
   */
  event: HookEvent;
  description: string;
  timeoutMs: number;
  code: string;
}

/**
 * The first body needs String.raw: in an ordinary template literal \b would turn into a backspace
 * and \s into a plain s, and the patterns would stop matching. With it, "git reset --hard" in a
 * folder called release-1 throws, while "ls" there is logged as allowed.
 */
const HOOK_TEMPLATES: HookTemplate[] = [
  {
    id: 'block-shell-in-prod',
    label: 'Block shell in prod',
    event: 'preToolUse',
    description: 'Stops destructive shell commands when the current folder looks production-like.',
    timeoutMs: 3000,
    code: String.raw`const command = String(args?.command ?? '');
const inProduction = /prod|release/i.test(cwd);
const risky = /\b(rm|del|Remove-Item|git\s+reset)\b/i.test(command);
if (toolName === 'shell_command' && inProduction && risky) {
  throw 'Blocked risky shell command in ' + cwd;
}
log('shell command allowed', command.slice(0, 120));
`,
  },
  {
    id: 'log-tools-to-memory',
    label: 'Log tools to memory',
    event: 'postToolUse',
    description: 'Records a compact audit line for each tool call result.',
    timeoutMs: 5000,
    code: `const summary = String(result ?? '').slice(0, 160);
log('[tool]', toolName, args ?? {}, '=>', summary);
`,
  },
  {
    id: 'auto-format-on-write',
    label: 'Auto-format on write',
    event: 'postToolUse',
    description: 'Detects file-writing tool results and leaves a formatter reminder in the hook log.',
    timeoutMs: 4000,
    code: `const call = [toolName, args?.command].join(' ');
if (/apply_patch|write|edit|Set-Content|Out-File/i.test(call)) {
  log('format-check recommended after file write', { toolName, cwd });
}
`,
  },
];

export function HookTemplatesGallery({
  activeEvent,
  onCreated,
}: {
  /**
   * Only tints the matching cards; the others stay usable.
   */
  activeEvent: HookEvent;
  onCreated(hook: HookRecord): void;
}) {
  const action = useAction();

  // Nothing here looks for an earlier copy, so using a card twice asks the store for two hooks
  // with the same label.
  async function apply({ id, label, event, timeoutMs, code }: HookTemplate) {
    const hook = await useHooksStore.getState().create({ event, label: id, command: code, language: 'js', timeoutMs });
    if (!hook) return toast.error('template create failed');
    // Goes before the toast, so that the success message appears once the caller has been given
    // the hook.
    onCreated(hook);
    toast.success(`created ${label}`);
  }

  return (
    <SettingsSection bare title="Templates" actions={<span className="caption">create ready-to-edit hooks</span>}>
      <div className={styles.gallery}>
        {HOOK_TEMPLATES.map((template) => (
          <ChoiceCard
            key={template.id}
            density="compact"
            label={template.label}
            data-tone={template.event === activeEvent ? 'accent' : undefined}
            disabled={action.anyBusy}
            onSelect={() => action.run(template.id, () => apply(template))}
          >
            <span className="caption">
              {template.event} / {template.timeoutMs} ms
            </span>
            <span className="hint">{action.isBusy(template.id) ? 'Creating...' : template.description}</span>
          </ChoiceCard>
        ))}
      </div>
    </SettingsSection>
  );
}
