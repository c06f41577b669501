/*
 * Connects the channels for models to the functions that answer them. Catalog checks, live
 * listings and imports also get a fallback message for failures, while the other channels are
 * registered without one.
 */
import { model } from '#bridge';
import { handle, messageOr } from '#services/base';
import { listAllProviders } from '../endpoints/resolve-provider';
import { listLiveModelIds } from './live-catalog';
import { combinedModels } from './model-list';
import { addCustomModel, getActiveModel, importLiveModels, removeCustomModel, setActiveModel } from './model-settings';
import { verifyCatalog } from './verify-catalog';

export function registerModelHandlers(): void {
  handle(model.list, combinedModels);
  handle(model.listProviders, listAllProviders);
  handle(model.getActive, getActiveModel);
  handle(model.setActive, setActiveModel);
  handle(model.addCustom, addCustomModel);
  handle(model.removeCustom, removeCustomModel);
  handle(model.verifyCatalog, verifyCatalog, messageOr('Catalog verification failed.'));
  handle(model.listLive, listLiveModelIds, messageOr('Live model listing failed.'));
  // Splits the one input object into two arguments. A missing input arrives there as two undefined
  // values.
  handle(
    model.importLive,
    (input) => importLiveModels(input?.provider, input?.ids),
    messageOr('Live model import failed.'),
  );
}
