/*
 * Connects the bundle requests of the bridge to discovery, import, ejection and a folder picker.
 * Payloads are checked here first, because their types promise nothing at run time.
 */
import { ccImport } from '#bridge';
import { desktop } from '#platform';
import { asString, handle, idList, isRecord, requiredText } from '#services/base';
import { pluginNotFound } from '../plugins/handlers';
import { getPlugin } from '../plugins/loader';
import { discoverCcPlugins } from './discover';
import { ejectCcSkill } from './eject';
import { importCcPlugin } from './import';

export function registerCcSkillImportHandlers(): void {
  handle(ccImport.discover, (options) => discoverCcPlugins(idList(options?.extraRoots)));
  handle(ccImport.install, (payload) => {
    if (!isRecord(payload)) throw new Error('install payload is required');
    // Only a literal `true` overwrites; any other value leaves an existing install alone.
    return importCcPlugin(requiredText(payload.sourcePath, 'sourcePath'), payload.overwrite === true);
  });
  handle(ccImport.eject, (payload) => {
    if (!asString(payload?.pluginId) || !asString(payload.skillSlug)) {
      throw new Error('pluginId and skillSlug are required');
    }
    // The caller names a plugin, not a folder: the root to copy from is taken from the loaded
    // plugin.
    const { rootPath } = getPlugin(payload.pluginId) ?? pluginNotFound(payload.pluginId);
    return ejectCcSkill(rootPath, payload.skillSlug, Boolean(payload.overwrite));
  });
  handle(ccImport.pickExtraRoot, () =>
    desktop().dialogs.openFolder({ title: 'Pick additional Claude Code skills root' }),
  );
}
