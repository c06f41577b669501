/*
 * Switches agentic coding mode on or off and picks which workflow skills it activates. The
 * checkboxes are the overlap of the skills store with a fixed set of ids, and the page asks the
 * store to load when it is empty. Reading goes through `useSetting`, but a changed skill is
 * written by `selectSkill`, which edits the list inside `updateSettings`.
 */
import { useEffect } from 'react';
import { DEFAULT_APP_SETTINGS } from '#bridge';
import { Checkbox, SettingsSection } from '#ui/kit';
import { useSkillsStore } from '#ui/state';
import { SettingsPage, updateSettings, useSetting } from '../controls';

/**
 * A skill is offered only if its id is in this set and the store has it. Other installed skills
 * are left out here.
 */
const BUNDLED_WORKFLOW_SKILL_IDS = new Set(['context', 'debug', 'fan-out', 'frontend-qa', 'plan', 'review', 'verify']);

export function AgenticCodingSettings() {
  const [enabled, setEnabled] = useSetting('agenticCodingMode');
  // The setter is not taken, since a list built from the rendered value could overwrite a newer
  // change.
  const [selectedIds] = useSetting('agenticCodingSkills');
  const skills = useSkillsStore((state) => state.skills);
  const offered = skills.filter(({ id }) => BUNDLED_WORKFLOW_SKILL_IDS.has(id));
  const hasNoSkills = skills.length === 0;

  // Depending on the flag instead of the array keeps the effect from running on each store update.
  // A load that finds nothing leaves the flag true and so does not start another.
  useEffect(() => {
    if (hasNoSkills) void useSkillsStore.getState().loadSkills();
  }, [hasNoSkills]);

  return (
    <SettingsPage title="Agentic coding mode">
      <SettingsSection>
        <Checkbox
          label="Enable agentic coding mode"
          hint="Every chat turn layers the coding contract role on top of the base prompt, auto-activates the workflow skills selected below, and runs the final-response composer per the mode you pick. Off by default."
          checked={enabled}
          onChange={setEnabled}
        />
      </SettingsSection>
      <SettingsSection
        title="Auto-activated skills"
        description="When mode is on, these workflow skills are merged into every turn's active set (your manually-toggled skills are kept as-is, no duplicates)."
      >
        {offered.map(({ id, name, description }) => (
          <Checkbox
            key={id}
            label={
              <>
                {name} {id !== name && <code className="caption">{id}</code>}
              </>
            }
            hint={description}
            checked={selectedIds.includes(id)}
            onChange={(checked) => selectSkill(id, checked)}
          />
        ))}
        {offered.length === 0 && (
          <p className="hint">
            No bundled workflow skills are installed yet. Drop the bundled <code>plan</code>, <code>context</code>, and{' '}
            <code>verify</code> SKILL.md files into your skills directory.
          </p>
        )}
      </SettingsSection>
    </SettingsPage>
  );
}

function selectSkill(id: string, selected: boolean): void {
  void updateSettings(({ agenticCodingSkills }) => {
    // Taking the id out first prevents duplicates: checking 'plan' when the list is plan, debug
    // gives debug, plan. The default stands in when no list is stored, so the first change edits
    // the default selection instead of starting from nothing.
    const others = (agenticCodingSkills ?? DEFAULT_APP_SETTINGS.agenticCodingSkills).filter((other) => other !== id);
    return { agenticCodingSkills: selected ? [...others, id] : others };
  });
}
