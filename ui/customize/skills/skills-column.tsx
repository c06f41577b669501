/*
 * Lists the skills with a filter, a switch for each and actions to edit, delete or eject. Skills
 * and the set of active ones come from the shared skills store, while the filter text, the edited
 * skill's id and the open wizard are local to the column. Rows act on the store directly and only
 * report back to the column to open the editor. Ejecting goes through the import store, since it
 * copies a skill out of a plugin.
 */
import { ArrowUpFromLine, Pencil, Trash2 } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { SkillRecord } from '#bridge';
import { Badge, Button, confirmAction, IconButton, ListRow, StateLine, Switch } from '#ui/kit';
import { useSkillsStore } from '#ui/state';
import { ColumnBody, FilterField, NoRows, SwitchedRow } from '../parts/column';
import { PluginTag } from '../parts/labels';
import { matchesFilter } from '../parts/lists';
import { useCcImportStore } from '../plugins/import-store';
import { EditDrawer } from './edit-drawer';
import { NewSkillWizard } from './new-skill-wizard';

/** The frame keeps the list of skills current, for the composer too. */
export function SkillsColumn({ onImport }: { onImport(): void }) {
  const { skills, error, loadSkills } = useSkillsStore();
  const [filter, setFilter] = useState('');
  const [editedId, setEditedId] = useState<string>();
  const [creating, setCreating] = useState(false);
  // `void` makes the effect return undefined. React would take a returned promise for a cleanup
  // function.
  useEffect(() => void loadSkills(), [loadSkills]);

  // Only the rows use the filtered list. The edited skill is looked up in the full one, so typing
  // a filter that hides it does not close its drawer.
  const shown = skills.filter(({ name, description }) => matchesFilter(filter, name, description));
  const edited = skills.find(({ id }) => id === editedId);
  // A skill that leaves the list and comes back must not open its drawer again.
  if (editedId !== undefined && !edited) setEditedId(undefined);

  const bar = (
    <>
      <FilterField noun="skill" count={skills.length} value={filter} onChange={setFilter} />
      <div className="inline" data-gap="6">
        <Button variant="secondary" title="Create a new skill" onClick={() => setCreating(true)}>
          + New
        </Button>
        <Button variant="secondary" title="Import skills from a Claude Code bundle on this machine" onClick={onImport}>
          ↓ Import
        </Button>
      </div>
    </>
  );
  // An empty store and a filter without matches are told apart: the first shows the load error or
  // a hint with a retry, the second only a line about the filter.
  return (
    <ColumnBody bar={bar}>
      {skills.length === 0 && (
        <NoRows error={error} onRetry={loadSkills}>
          No skills installed yet.
        </NoRows>
      )}
      {skills.length > 0 && shown.length === 0 && <StateLine fill>No skills match this filter.</StateLine>}
      <ul className="stack" data-gap="0">
        {shown.map((skill) => (
          <SkillRow key={skill.id} skill={skill} onEdit={() => setEditedId(skill.id)} />
        ))}
      </ul>
      {edited && <EditDrawer skill={edited} onClose={() => setEditedId(undefined)} />}
      {creating && <NewSkillWizard onClose={() => setCreating(false)} />}
    </ColumnBody>
  );
}

function SkillRow({ skill, onEdit }: { skill: SkillRecord; onEdit(): void }) {
  const { id, name, description, pluginId, bundled } = skill;
  // The selector returns a boolean, so a change to the active ids renders this row again only when
  // its own state flips.
  const active = useSkillsStore((store) => store.activeSkillIds.includes(id));
  const { toggleSkill, deleteSkill } = useSkillsStore.getState();

  async function remove() {
    // Nothing is deleted unless the user confirms. The row itself disappears once the store's list
    // no longer holds the skill.
    if (await confirmAction(`Delete skill "${name}"?`)) await deleteSkill(id);
  }

  // The id is a parameter because `pluginId` on the skill may be absent. The button that calls
  // this is rendered only when it is set.
  async function eject(pluginId: string) {
    const question =
      `Eject "${name}" from plugin "${pluginId}" into your user skills?\n\n` +
      "The plugin copy stays in place; you'll get an editable user-skill copy.";
    // The back end is given the slug without its plugin prefix. For plugin "tools" the id
    // "tools:docx" becomes "docx", the extra 1 skipping the colon. An id without that prefix is
    // used whole.
    const slug = id.startsWith(`${pluginId}:`) ? id.slice(pluginId.length + 1) : id;
    // `ejectSkill` toasts both success and failure, so its answer is not read here.
    if (await confirmAction(question)) await useCcImportStore.getState().ejectSkill(pluginId, slug);
  }

  return (
    <SwitchedRow>
      <Switch
        aria-label={name}
        title={active ? 'Disable' : 'Enable'}
        checked={active}
        onChange={() => toggleSkill(id)}
      />
      <ListRow
        label={name}
        detail={description || 'No description'}
        trailing={pluginId ? <PluginTag pluginId={pluginId} /> : bundled && <Badge>bundled</Badge>}
        onClick={onEdit}
        actions={
          <>
            {pluginId && (
              <IconButton
                size="sm"
                icon={ArrowUpFromLine}
                label="Eject as user skill"
                title="Eject as user skill (editable copy)"
                onClick={() => eject(pluginId)}
              />
            )}
            <IconButton size="sm" icon={Pencil} label="Edit" onClick={onEdit} />
            <IconButton size="sm" icon={Trash2} label="Delete" onClick={remove} />
          </>
        }
      />
    </SwitchedRow>
  );
}
