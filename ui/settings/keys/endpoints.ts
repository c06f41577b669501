// Changes to the two settings that say where providers are. Each reports by toast, and answers whether it was written.

import {
  CUSTOM_PROVIDER_ID_RE,
  FIXED_KEY_NAMES,
  fieldsOf,
  isHttpUrl,
  isRecord,
  listOf,
  type ProviderKeyStatus,
} from '#bridge';
import { requestOrToast, toast } from '#ui/state';
import { changeSettingsKey } from '../controls';
import { GROUPED_IDS } from './provider-groups';

/**
 * One element of the customProviders setting. Entries read back from storage are treated as
 * unknown, so this shape holds for what is written and not for what is found.
 */
export interface CustomProviderEntry {
  id: string;
  label: string;
  baseURL: string;
  requiresKey: boolean;
}

interface LocalEndpointPreset {
  id: string;
  /** A built-in provider gets its address; a custom one is added. */
  kind: 'builtin' | 'custom';
  label: string;
  baseURL: string;
}

/**
 * The kind must agree with what the id is: "builtin" writes an address under an id that exists
 * already, "custom" appends a whole entry.
 */
export const LOCAL_ENDPOINT_PRESETS: LocalEndpointPreset[] = [
  { id: 'ollama', kind: 'builtin', label: 'Ollama', baseURL: 'http://127.0.0.1:11434/v1' },
  { id: 'lmstudio', kind: 'builtin', label: 'LM Studio', baseURL: 'http://127.0.0.1:1234/v1' },
  { id: 'unsloth', kind: 'custom', label: 'Unsloth Studio', baseURL: 'http://127.0.0.1:8000/v1' },
];

const NOT_AN_ADDRESS = 'Base URL must start with http:// or https://';

export async function saveAddress({ id, label }: ProviderKeyStatus, typed: string): Promise<boolean> {
  // Trimming comes first because the pattern strips slashes only at the very end: an address typed
  // as "…/v1// " is stored as "…/v1".
  const address = typed.trim().replace(/\/+$/, '');
  if (!isHttpUrl(address)) return refuse(NOT_AN_ADDRESS);
  // Works from the stored value it is handed at the time of the write, so the addresses of other
  // providers are carried over.
  const change = (stored: unknown) => ({ ...fieldsOf(stored), [id]: address });
  const written = await changeSettingsKey('providerBaseUrlOverrides', change, `Failed to save ${label} address`);
  if (written) toast.success(`${label} address saved`);
  return written;
}

/**
 * The form's values are checked first; whether the id is free is decided in append, against the
 * list being changed. Two quick additions can thus not overwrite each other.
 */
export async function addEndpoint(typed: CustomProviderEntry): Promise<boolean> {
  const id = typed.id.trim().toLowerCase();
  // "GPU-Box" with a blank label is stored with "gpu-box" as both id and label.
  const entry = { ...typed, id, label: typed.label.trim() || id, baseURL: typed.baseURL.trim() };
  if (!CUSTOM_PROVIDER_ID_RE.test(id)) {
    return refuse('Endpoint id must be lowercase letters, digits, and dashes (e.g. gpu-box)');
  }
  if (!isHttpUrl(entry.baseURL)) return refuse(NOT_AN_ADDRESS);

  function append(stored: unknown) {
    // An id is taken if it belongs to a grouped provider, is a fixed key name or is already in the
    // list. Returning nothing then leaves the setting unwritten, and the answer is false.
    const taken = GROUPED_IDS.has(id) || FIXED_KEY_NAMES.includes(id) || listOf(stored).some(withId(id));
    if (!taken) return [...listOf(stored), entry];
    toast.warning(`Provider id "${id}" already exists`);
  }
  const written = await changeSettingsKey('customProviders', append, 'Failed to save endpoint');
  if (written) toast.success(`${id} added`);
  return written;
}

/** The key goes first: once the endpoint is gone it cannot be deleted, and the next one of that id would be sent it. */
export async function removeEndpoint(id: string): Promise<void> {
  const failure = 'Failed to remove endpoint';
  // If the key cannot be deleted the endpoint stays listed, so the removal can be tried again.
  if (!(await requestOrToast(window.api.settings.deleteProviderKey(id), failure)).success) return;
  // Entries that are not records do not match the id, so they are kept.
  const drop = (stored: unknown) => listOf(stored).filter((entry) => !withId(id)(entry));
  if (await changeSettingsKey('customProviders', drop, failure)) toast.success(`${id} removed`);
}

/** What the user has set before is left alone. */
export async function applyLocalEndpointPreset({ id, kind, label, baseURL }: LocalEndpointPreset): Promise<boolean> {
  function fillAddress(stored: unknown) {
    // A missing, null or blank address counts as unset and may be filled in.
    const current = String(fieldsOf(stored)[id] ?? '').trim();
    if (current === '') return { ...fieldsOf(stored), [id]: baseURL };
    toast.info(
      current === baseURL ? `${label} preset already applied.` : `${label} already has a custom base URL; left as-is.`,
    );
  }
  function append(stored: unknown) {
    if (!listOf(stored).some(withId(id))) return [...listOf(stored), { id, label, baseURL, requiresKey: false }];
    toast.info(`${label} endpoint already exists; left as-is.`);
  }

  // The kind picks the setting, the change to it and the end of the message together, so one write
  // serves both cases.
  const [key, change, success] =
    kind === 'builtin'
      ? ['providerBaseUrlOverrides', fillAddress, `applied (${baseURL}).`]
      : ['customProviders', append, `added (${baseURL}). Edit the URL if your server uses another port.`];
  const written = await changeSettingsKey(key, change, 'Failed to apply preset');
  if (written) toast.success(`${label} preset ${success}`);
  return written;
}

/**
 * Answers false so that a caller can warn and return in one statement.
 */
function refuse(reason: string): false {
  toast.warning(reason);
  return false;
}

/**
 * Takes the id first, so the result can be passed straight to some; the record check keeps
 * malformed stored entries from throwing.
 */
const withId = (id: string) => (entry: unknown) => isRecord(entry) && entry.id === id;
