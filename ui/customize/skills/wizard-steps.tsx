/*
 * Renders three groups of form fields for one skill draft. Each step shows the values it is given
 * and sends back a patch with just the field that changed, so no step keeps form state of its own.
 * The trigger step also reads the MCP store to offer tool globs, and the preview step builds the
 * text of skill.md from the current fields on each render.
 */
import { CORE_SURFACE_NAMES } from '#bridge';
import { Button, Checkbox, Pre, Radio, TextArea, TextField } from '#ui/kit';
import { type FormDraft, useMcpStore } from '#ui/state';
import { generatePreview, type SkillDraft, withAllowedTool } from './skill-draft';
import styles from './skills.module.css';

/**
 * Text goes into the draft exactly as typed: nothing is trimmed or checked here. The name takes
 * the focus when the step mounts.
 */
export function IdentityStep({ fields, patch }: FormDraft<SkillDraft>) {
  return (
    <>
      <TextField
        label="Name"
        autoFocus
        placeholder="my-research-helper"
        value={fields.name}
        onChange={(name) => patch({ name })}
      />
      <TextArea
        label="Description"
        placeholder="One or two sentences describing when this skill should activate."
        value={fields.description}
        onChange={(description) => patch({ description })}
      />
      <TextArea
        label="Content (Markdown body the agent reads when the skill is active)"
        mono
        fill
        rows={6}
        value={fields.content}
        onChange={(content) => patch({ content })}
      />
    </>
  );
}

/**
 * The two radios are one boolean seen from both sides, so exactly one is checked. The allowed
 * tools stay a single text in the draft, and a suggestion button passes that text and its own glob
 * through `withAllowedTool` to get the new text.
 */
export function TriggerStep({ fields, patch }: FormDraft<SkillDraft>) {
  const servers = useMcpStore((store) => store.servers);
  // Core names come first, then one wildcard for each server: the id `gmail` gives `gmail__*`. The
  // strings also serve as React keys, so they have to differ from each other.
  const suggestions = [...CORE_SURFACE_NAMES, ...servers.map(({ id }) => `${id}__*`)];
  return (
    <>
      <fieldset className={styles.group}>
        <legend className="label">Trigger style</legend>
        <Radio
          name="trigger"
          label="Auto-invoke — the model decides when to use this skill based on the description."
          checked={fields.autoInvoke}
          onChange={() => patch({ autoInvoke: true })}
        />
        <Radio
          name="trigger"
          label="Manual only — the user must reference the skill by name before it's loaded."
          checked={!fields.autoInvoke}
          onChange={() => patch({ autoInvoke: false })}
        />
      </fieldset>
      <TextArea
        label="Allowed tools (one glob per line or comma-separated)"
        hint="The list is noted in the skill's file. It does not limit the tools that the agent can use."
        mono
        placeholder={'shell_command\ngmail__*'}
        value={fields.allowedToolsText}
        onChange={(allowedToolsText) => patch({ allowedToolsText })}
      />
      <div className="inline wrap" data-gap="4">
        {suggestions.map((tool) => (
          <Button
            key={tool}
            size="sm"
            variant="secondary"
            plain
            className={styles.suggestion}
            onClick={() => patch({ allowedToolsText: withAllowedTool(fields.allowedToolsText, tool) })}
          >
            <span className="truncate">+ {tool}</span>
          </Button>
        ))}
      </div>
      <TextField
        label="Model override (optional, e.g. `qwen-max`)"
        mono
        placeholder="leave empty to use the conversation default"
        value={fields.model}
        onChange={(model) => patch({ model })}
      />
    </>
  );
}

/**
 * Turning directory mode off hides the second checkbox but patches `directoryMode` alone.
 * `scaffoldReference` can therefore still be true while no folder is wanted, and the box comes
 * back with its former tick.
 */
export function PreviewStep({ fields, patch }: FormDraft<SkillDraft>) {
  return (
    <>
      <fieldset className={styles.group}>
        <legend className="label">Layout</legend>
        <Checkbox
          label={
            <>
              Directory-mode skill (folder containing <code>skill.md</code> + sibling files).
            </>
          }
          checked={fields.directoryMode}
          onChange={(directoryMode) => patch({ directoryMode })}
        />
        {fields.directoryMode && (
          <Checkbox
            label={
              <>
                Also scaffold a <code>reference.md</code> stub.
              </>
            }
            checked={fields.scaffoldReference}
            onChange={(scaffoldReference) => patch({ scaffoldReference })}
          />
        )}
      </fieldset>
      <figure className={styles.group}>
        <figcaption className="label">Preview of skill.md</figcaption>
        <Pre maxHeight={340}>{generatePreview(fields)}</Pre>
      </figure>
    </>
  );
}
