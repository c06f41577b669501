/*
 * Edits the name, description and content of an existing skill. The fields live in a form draft
 * keyed by the skill's id, are checked on each render, and go to the skills store on submit.
 * Cancel and a successful save both clear the draft before closing, whereas the drawer's own close
 * leaves it uncleared. While a save runs, the fields are read-only and the drawer cannot be
 * closed.
 */
import { useState } from 'react';
import type { SkillRecord } from '#bridge';
import { Badge, Button, Disclosure, TextArea, TextField } from '#ui/kit';
import { toast, useFormDraft, useSkillsStore } from '#ui/state';
import { Drawer } from '../parts/flow';
import { CodeLine } from '../parts/labels';
import { validateDraft } from './skill-draft';
import styles from './skills.module.css';

export function EditDrawer({ skill, onClose }: { skill: SkillRecord; onClose(): void }) {
  // State without a setter holds the values from the first render. If the list reloads while the
  // drawer is open, the new record does not replace the starting values given to the draft.
  const [opened] = useState({ name: skill.name, description: skill.description, content: skill.content });
  const { fields, touched, patch, clear } = useFormDraft(['skill', skill.id], opened);
  const [saving, setSaving] = useState(false);
  // All three fields are strings here, so each one that is blank after trimming yields an issue
  // and disables Save.
  const issues = validateDraft(fields);

  function finish() {
    clear();
    onClose();
  }

  async function save() {
    // A submit that arrives during a save is dropped, so the skill is not written twice.
    if (saving) return;
    setSaving(true);
    // The file is written anew from what is sent, so the settings that this form does not show go along.
    const { allowedTools, model, autoInvoke } = skill;
    const saved = await useSkillsStore.getState().updateSkill(skill.id, { ...fields, allowedTools, model, autoInvoke });
    setSaving(false);
    // After a failed save the drawer stays open and the draft is not cleared, so the user can try
    // again with the same text.
    if (!saved) return;
    toast.success(`Skill "${fields.name}" saved`);
    finish();
  }

  return (
    <Drawer
      aria-label="Edit skill"
      title={
        <span className="inline">
          Edit skill
          {skill.bundled && <Badge>bundled</Badge>}
          {touched && <Badge tone="warning">unsaved</Badge>}
        </span>
      }
      onClose={saving ? undefined : onClose}
      onSubmit={save}
      footer={
        <>
          <p role="status" className="hint toned grow" data-tone={issues.length > 0 ? 'error' : 'success'}>
            {issues.length > 0 ? `Issues: ${issues.join(', ')}` : 'Ready to save'}
          </p>
          <Button variant="secondary" disabled={saving} onClick={finish}>
            Cancel
          </Button>
          <Button type="submit" variant="primary" busy={saving} disabled={issues.length > 0}>
            Save
          </Button>
        </>
      }
    >
      <CodeLine>{skill.filePath}</CodeLine>
      {skill.supportingFiles && <SupportingFiles names={skill.supportingFiles} />}
      <TextField label="Name" autoFocus readOnly={saving} value={fields.name} onChange={(name) => patch({ name })} />
      <TextField
        label="Description"
        readOnly={saving}
        value={fields.description}
        onChange={(description) => patch({ description })}
      />
      <TextArea
        label="Content (Markdown)"
        mono
        fill
        rows={8}
        readOnly={saving}
        value={fields.content}
        onChange={(content) => patch({ content })}
      />
    </Drawer>
  );
}

/**
 * Rendered only when the skill has a `supportingFiles` value. The names serve as React keys, so
 * they need to be unique within a skill.
 */
function SupportingFiles({ names }: { names: string[] }) {
  return (
    <Disclosure label={`Supporting files (${names.length})`} className={styles.supporting}>
      <ul className={styles.files}>
        {names.map((name) => (
          <li key={name} className="mono break">
            {name}
          </li>
        ))}
      </ul>
      <p className="hint">
        These siblings are listed shallow — the skill body may also reference files nested in subdirectories that aren't
        shown here.
      </p>
    </Disclosure>
  );
}
