/*
 * Lists the custom models with a button to remove each, and holds the reload that the add and
 * import forms share. A removal asks first, then reloads the model store, and only then tells the
 * parent which id is gone.
 */
import { Trash2 } from 'lucide-react';
import { errorMessage, type ModelListEntry, OPENROUTER_AUTO_ID } from '#bridge';
import { Card, IconButton } from '#ui/kit';
import { toast, useModelStore } from '#ui/state';
import { useAction } from '../controls';
import { idOfModel, LongList } from './long-list';
import styles from './models.module.css';

export function reloadModels(): Promise<void> {
  const { loadModels } = useModelStore.getState();
  // The failure ends in a toast, so callers can await this without a catch and carry on with the
  // old list.
  return loadModels().catch((error) => void toast.error(`Could not reload the models: ${errorMessage(error)}`));
}

export function CustomModelList({ models, onRemoved }: { models: ModelListEntry[]; onRemoved(id: string): void }) {
  const action = useAction();
  // The id is also the key of the action, so only the row being removed shows as busy.
  const remove = (id: string) =>
    action.send(id, {
      confirm: `Remove custom model "${id}"?`,
      request: () => window.api.model.removeCustom(id),
      failure: 'Failed to remove model',
      success: `${id} removed`,
      async after() {
        // The reload comes first, so `onRemoved` normally finds a store without the model. It is
        // called even if the reload fails.
        await reloadModels();
        onRemoved(id);
      },
    });

  if (models.length === 0) return null;
  return (
    <Card className={styles.listBox}>
      <LongList aria-label="Custom models" items={models} idOf={idOfModel} rowHeight={44}>
        {(model) => (
          <div className={`inline ${styles.row}`}>
            <div className="grow stack" data-gap="0">
              <span className="truncate" title={model.name}>
                {model.name}
              </span>
              <span className="caption truncate" title={factsOf(model)}>
                {factsOf(model)}
              </span>
            </div>
            {model.id !== OPENROUTER_AUTO_ID && (
              <IconButton
                icon={Trash2}
                size="sm"
                label={`Remove, ${model.id}`}
                title="Remove"
                busy={action.isBusy(model.id)}
                onClick={() => remove(model.id)}
              />
            )}
          </div>
        )}
      </LongList>
    </Card>
  );
}

function factsOf({ id, contextWindow, supportsTools, supportsVision }: ModelListEntry): string {
  // The window is counted in units of 1024, so 65,536 reads as 64K and 1,000,000 as 977K. Missing
  // capabilities are `false` and are filtered out.
  const facts = [id, `${Math.round(contextWindow / 1024)}K`, supportsTools && 'tools', supportsVision && 'vision'];
  return facts.filter(Boolean).join(' · ');
}
