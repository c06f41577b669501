/*
 * Offers a plugin bundle for install, or for a re-sync when a plugin with the same id is already
 * there. Whether it is installed comes from the plugins store and whether an import is running
 * from the import store, so the button follows both. Its skills are listed in a disclosure below,
 * each with its state, its number of files and a note on the programs it needs.
 */
import { bundlePluginId, type CcBundleSkill, type CcPluginBundle } from '#bridge';
import { Badge, Button, confirmAction, counted, Disclosure, StatusDot } from '#ui/kit';
import { Tag } from '../parts/labels';
import { Offer } from '../parts/offer';
import { useCcImportStore } from './import-store';
import styles from './plugins.module.css';
import { usePluginsStore } from './plugins-store';

/** Skills that call programs which the user must install, by slug. */
const EXTERNAL_TOOL_NOTES = new Map([
  ['docx', 'needs `pandoc`, `python` (scripts/)'],
  ['pdf', 'needs `extract-text`, `python`'],
  ['pptx', 'needs `python` (pptxgenjs scripts)'],
  ['xlsx', 'needs `python` (openpyxl)'],
  ['web-artifacts-builder', 'shadcn/ui scaffolding scripts'],
]);

export function BundleOffer({ bundle, onImported }: { bundle: CcPluginBundle; onImported(): void }) {
  const { sourcePath, pluginName, version, description, skills } = bundle;
  const pluginId = bundlePluginId(pluginName);
  // Only the id is compared. A bundle with another version or from another path still counts as
  // installed if its name yields the same id.
  const installed = usePluginsStore(({ plugins }) => plugins.some(({ manifest }) => manifest.id === pluginId));
  // Kept by path, so an import makes only the card of that bundle busy.
  const pending = useCcImportStore((store) => store.pendingByPath[sourcePath]);

  async function install() {
    const question = `Re-sync "${pluginName}"? Changes made to its skills here are lost.`;
    // A first install starts without a question. Declining a re-sync returns before the import
    // store is called.
    if (installed && !(await confirmAction(question))) return;
    // `installed` is the value from the render in which the button was clicked. After a failure
    // `onImported` is not called.
    if ((await useCcImportStore.getState().install(sourcePath, installed)).success) onImported();
  }

  return (
    <Offer
      name={pluginName}
      tags={
        <>
          <Tag>{`v${version}`}</Tag>
          <Badge>{counted(skills.length, 'skill')}</Badge>
          {installed && <Badge tone="success">installed</Badge>}
        </>
      }
      description={description}
      source={sourcePath}
      button={
        <Button variant="secondary" busy={pending} onClick={install}>
          {pending ? 'Importing…' : installed ? 'Re-sync' : 'Install'}
        </Button>
      }
    >
      <Disclosure label={`Show skills (${skills.length})`} className={styles.bundleSkills}>
        <ul className="stack" data-gap="6">
          {skills.map((skill) => (
            <BundleSkill key={skill.slug} skill={skill} />
          ))}
        </ul>
      </Disclosure>
    </Offer>
  );
}

function BundleSkill({ skill: { slug, description, enabled, supportingFileCount } }: { skill: CcBundleSkill }) {
  // Found by the exact slug. For `docx` the badge's title begins with "External tooling: needs
  // `pandoc`"; a slug that is not in the map gets no badge, whatever the skill may call.
  const note = EXTERNAL_TOOL_NOTES.get(slug);
  return (
    <li>
      <div className="inline" data-gap="6">
        <StatusDot tone={enabled ? 'success' : 'muted'} label={enabled ? 'enabled in CC' : 'disabled in CC'} />
        <code className="truncate" title={slug}>
          {slug}
        </code>
        {supportingFileCount > 0 && <Badge>+{counted(supportingFileCount, 'file')}</Badge>}
        {note && (
          <Badge tone="warning" title={`External tooling: ${note}`}>
            ext
          </Badge>
        )}
      </div>
      {description && <p className="caption break">{description}</p>}
    </li>
  );
}
