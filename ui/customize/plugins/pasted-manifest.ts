/*
 * Supplies the example manifest for the paste field and splits pasted text into manifest fields
 * and files, passing on any parse error as it came.
 */
import type { Fields } from '#bridge';
import { type Pasted, pastedJson } from '../parts/pasted';

const EXAMPLE_SKILL =
  '---\nname: example\ndescription: A skill that does something useful.\n---\n\nWhen invoked, do the thing.';

export const MANIFEST_PLACEHOLDER = JSON.stringify(
  {
    id: 'my-plugin',
    name: 'My Plugin',
    description: 'One-sentence summary.',
    version: '0.1.0',
    category: 'Custom',
    files: { 'skills/example.md': EXAMPLE_SKILL },
  },
  null,
  2,
);

/** Parts the plugin's files from its manifest. The back end judges both. */
export function pastedManifest(text: string): Pasted<{ manifest: Fields; files: unknown }> {
  const pasted = pastedJson(text);
  if ('error' in pasted) return pasted;
  // `typeof null` is "object", so null needs its own check.
  if (typeof pasted.value !== 'object' || pasted.value === null) return { error: 'Manifest must be a JSON object' };
  const { files, ...manifest }: Fields = { ...pasted.value };
  // `{"id": "a", "files": null}` gives the manifest `{ id: 'a' }` and `files` undefined, the same
  // as when the key is absent.
  return { value: { manifest, files: files ?? undefined } };
}
