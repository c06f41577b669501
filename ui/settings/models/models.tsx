/*
 * Lays out the model settings around one shared selection. The chosen id and the last verification
 * report live here as state: the bar hands in a report, the list reads it and changes the id, and
 * the panel receives the model found for that id. Models come from the store, while the provider
 * options are loaded separately and feed both ways of adding a custom model.
 */
import { useMemo, useState } from 'react';
import type { CatalogVerificationReport } from '#bridge';
import { SettingsSection } from '#ui/kit';
import { useModelStore } from '#ui/state';
import { SettingsPage, useLoaded } from '../controls';
import { AddModelForm } from './add-model';
import { CustomModelList } from './custom-models';
import { LiveImport } from './live-import';
import { ModelList } from './model-list';
import { ModelPanel } from './model-panel';
import { OpenRouterRoutingSettings } from './openrouter-routing';
import { VerificationBar } from './verification';

const listProviders = () => window.api.model.listProviders();

export function ModelSettings() {
  const models = useModelStore((state) => state.models);
  // The store is read once here, not subscribed to, so a later change of the active model does not
  // move the selection on an open page.
  const [selectedId, setSelectedId] = useState<string | undefined>(useModelStore.getState().activeModel);
  const [verification, setVerification] = useState<CatalogVerificationReport>();
  const providers = (useLoaded(listProviders).data ?? []).map(({ id, label }) => ({ value: id, label }));
  // filter builds a new array at each call. The memo keeps the same one until the models change,
  // so a mere change of selection does not hand the list a new array.
  const customModels = useMemo(() => models.filter(({ custom }) => custom), [models]);
  // An id that matches no model, or none at all after a custom model is removed, falls back to the
  // first model. The result is undefined only for an empty list, which hides the list and the
  // panel.
  const selected = models.find(({ id }) => id === selectedId) ?? models[0];

  return (
    <SettingsPage
      title="Models"
      description={`Per-model temperature, top-p, max tokens, and an optional system prompt override applied on every chat with this model. Use "Verify against providers" to confirm every model id in the picker actually exists at the provider it's routed to — the check calls each provider's live /v1/models endpoint with your stored key, no inferences.`}
    >
      <OpenRouterRoutingSettings />
      <VerificationBar report={verification} onReport={setVerification} />
      {selected && (
        <>
          <ModelList models={models} selected={selected} verification={verification} onSelect={setSelectedId} />
          <ModelPanel model={selected} />
        </>
      )}
      <SettingsSection
        bare
        title="Custom models"
        description="Add any model id one of your providers can serve — pick the provider it routes to, or import straight from a provider's live /v1/models below. Builtins stay; customs override built-ins with the same id."
      >
        <CustomModelList
          models={customModels}
          onRemoved={(id) => setSelectedId((current) => (current === id ? undefined : current))}
        />
        <AddModelForm providers={providers} />
        <LiveImport providers={providers} />
      </SettingsSection>
    </SettingsPage>
  );
}
