/*
 * Lets the user choose an image provider, store or delete its key, set the default model and
 * canvas size, and run a test. The page shows a merge of the built-in defaults, the loaded record
 * and the picks not saved yet, in rising order of precedence. Picks in the two default menus stay
 * local until a write takes them along. Writes go through one function that sends model and size
 * together, and most are followed by a reload. One action object runs them, and the menus are
 * disabled while it is busy.
 */
import { useState } from 'react';
import { DEFAULT_IMAGE_SETTINGS, IMAGE_MODELS, type ImageGenProviderId } from '#bridge';
import { Button, Card, Select, SettingsSection, StatusDot } from '#ui/kit';
import { request, toast } from '#ui/state';
import {
  ExternalLink,
  LoadFailure,
  type Outcome,
  OutcomeLine,
  SettingsPage,
  useAction,
  useLoaded,
  useTest,
} from '../controls';
import { KeyForm } from '../keys/key-form';

/**
 * Order matters twice here. The first entry is the fallback for an unknown id, and the first model
 * of an entry is the one stored on a switch to that provider. `available` only adds "(stub)" to
 * the menu label; it does not disable the option.
 */
const PROVIDER_OPTIONS = [
  {
    id: 'openai',
    label: 'OpenAI Images',
    hint: "Uses OpenAI's Images API: the chosen model generates, edits and makes variations.",
    models: IMAGE_MODELS,
    available: true,
    docsUrl: 'https://platform.openai.com/api-keys',
  },
  {
    id: 'stability',
    label: 'Stability AI',
    hint: 'Reserved. Provider stub returns "not yet implemented" today.',
    models: ['stable-diffusion-xl'],
    available: false,
    docsUrl: 'https://platform.stability.ai/account/keys',
  },
] as const;

const SIZE_OPTIONS = [
  { value: '1024x1024', label: '1024 × 1024 (square)' },
  { value: '1024x1536', label: '1024 × 1536 (portrait)' },
  { value: '1536x1024', label: '1536 × 1024 (landscape)' },
  { value: 'auto', label: 'auto' },
];

const INTRODUCTION = (
  <>
    Configure the provider that powers <code>image_generate</code>, <code>image_edit</code>, and{' '}
    <code>image_variation</code>. Keys are encrypted with the system keyring, stored locally, and seen only by the
    configured provider.
  </>
);

const load = () => window.api.imageGen.getProvider();
/**
 * The fallback keeps the page renderable for a stored id that has no entry, because label, models
 * and link are read from the result without a check.
 */
const findProviderOption = (id: string) => PROVIDER_OPTIONS.find((option) => option.id === id) ?? PROVIDER_OPTIONS[0];

export function ImageGenSettings() {
  const loaded = useLoaded(load);
  const { reload } = loaded;
  const action = useAction();
  // A field that is absent here lets the loaded value through. A field set to undefined would
  // cover it in the spread below, so leave fields out rather than blanking them.
  const [chosen, setChosen] = useState<{ model?: string; size?: string }>({});
  const test = useTest(action, testProvider);
  // Later spreads win: with a stored model A and a picked model B the page shows B, and the stored
  // size stays as long as none is picked. While nothing is loaded, the defaults and `hasKey:
  // false` show.
  const { provider, model, size, hasKey } = { ...DEFAULT_IMAGE_SETTINGS, hasKey: false, ...loaded.data, ...chosen };
  // The model menu joins these models with the current one through a Set, so a stored model that
  // the list lacks can still be shown, and one that it has does not appear twice.
  const { label, hint, models, docsUrl } = findProviderOption(provider);

  /** The record is stored whole, so every change carries the model and size that the page shows. */
  function store(id: ImageGenProviderId, change?: { model?: string; apiKey?: string }) {
    // The last test result was obtained under the settings before this write, so it goes before
    // the request is made.
    test.clear();
    // `change` comes last, so a given model replaces the one on show. A change with only `apiKey`
    // still sends the model and size on show, which means that saving a key also sends picks not
    // saved yet.
    return window.api.imageGen.setProvider(id, { model, size, ...change });
  }

  const switchProvider = (id: ImageGenProviderId) =>
    action.send('provider', {
      // The model on show belongs to the old provider, so the first one of the new provider is
      // sent: switching to `stability` sends `stable-diffusion-xl` with the current size.
      request: () => store(id, { model: findProviderOption(id).models[0] }),
      failure: 'Failed to switch image provider',
      after() {
        // Drops the picked model, which would otherwise cover the newly stored one after the
        // reload.
        setChosen({ size });
        return reload();
      },
    });

  const saveDefaults = () =>
    action.send('defaults', {
      // Sends what is on show, with no change on top. The picks stay in `chosen` afterwards and go
      // on covering the loaded values.
      request: () => store(provider),
      failure: 'Failed to save defaults',
      success: 'Image gen defaults saved',
      after: reload,
    });

  return (
    <SettingsPage title="Image Generation" description={INTRODUCTION}>
      <LoadFailure of={loaded} />
      <Card className="stack" data-gap="12">
        <Select
          label="Provider"
          hint={hint}
          options={PROVIDER_OPTIONS.map(({ id, label, available }) => ({
            value: id,
            label: available ? label : `${label} (stub)`,
          }))}
          disabled={action.anyBusy}
          value={provider}
          onChange={switchProvider}
        />
        <div className="inline">
          <StatusDot tone={hasKey ? 'success' : 'warning'} />
          <span className="hint grow">{hasKey ? 'Key stored' : 'No key on file'}</span>
          <ExternalLink url={docsUrl} text="Get a key →" />
        </div>
        <KeyForm
          label={label}
          hasKey={hasKey}
          action={action}
          saving={(apiKey) => ({
            request: () => store(provider, { apiKey }),
            failure: 'Failed to save key',
            success: `${label} key saved`,
          })}
          deleting={{
            confirm: `Delete the stored ${label} key?`,
            // The empty string is how this page asks for deletion. Leaving `apiKey` out would send
            // just the model and size.
            request: () => store(provider, { apiKey: '' }),
            failure: 'Failed to delete key',
            success: `${label} key deleted`,
          }}
          reload={reload}
        />
      </Card>

      <SettingsSection title="Defaults">
        <div className="stack" data-gap="12">
          <Select
            label="Model"
            options={[...new Set([...models, model])].map((id) => ({
              value: id,
              label: id === DEFAULT_IMAGE_SETTINGS.model ? `${id} (default)` : id,
            }))}
            disabled={action.anyBusy}
            value={model}
            onChange={(id) => setChosen({ ...chosen, model: id })}
          />
          <Select
            label="Canvas size"
            options={SIZE_OPTIONS}
            disabled={action.anyBusy}
            value={size}
            onChange={(value) => setChosen({ ...chosen, size: value })}
          />
          <div className="inline">
            <Button size="sm" variant="secondary" onClick={saveDefaults} {...action.button('defaults')}>
              Save defaults
            </Button>
            <Button size="sm" variant="secondary" onClick={test.run} {...action.button('test', hasKey)}>
              Test
            </Button>
          </div>
          <OutcomeLine outcome={test.outcome} />
        </div>
      </SettingsSection>
    </SettingsPage>
  );
}

/**
 * Folds two kinds of failure into one outcome: a request that failed, and one that got through but
 * reports `ok: false`. The result is told twice, as a toast and as the returned line for the page.
 */
async function testProvider(): Promise<Outcome> {
  // The call takes no arguments, so picks that are not saved yet are not passed to the test.
  const answer = await request(window.api.imageGen.test());
  // `as const` keeps `ok` a literal false, so the check below narrows the union and `sample` can
  // be read in the success branch.
  const result = answer.success ? answer.data : { ok: false as const, error: answer.error };
  if (result.ok) {
    toast.success('Image gen test succeeded');
    return { ok: true, text: `OK · ${result.sample.mimeType} (${result.sample.byteLength} bytes)` };
  }
  toast.error(`Image gen test failed: ${result.error || 'unknown'}`);
  return { ok: false, text: result.error || 'failed' };
}
