/*
 * Defines the three image tools that a model can call, and turns their arguments into calls on the
 * configured provider. Each handler checks its input first, then gets the provider, waits for the
 * images, saves them through `saveImage` and answers with the paths. A blank prompt is answered
 * with a returned text, while other failures are thrown. The provider is looked up anew on each
 * call, so a change in the settings counts from the next call on.
 */
import { ALLOWED_SIZES, DEFAULT_IMAGE_SETTINGS } from '#bridge';
import { capText, nativeTool, type ToolCallContext, trimmedText } from '#services/base';
import { objectSchema } from '#services/tools';
import { saveImage, validateExistingImagePath } from './files';
import { getImageGenProvider, type ImageGenProvider } from './provider';

const ALLOWED_QUALITIES = ['low', 'medium', 'high', 'auto'];
const PROMPT_PREVIEW_CHARS = 80;
/**
 * Used both in the text that the model reads and in the clamp on `n`, so the two cannot drift
 * apart.
 */
const MAX_VARIATIONS = 4;

const NO_PROMPT = 'Error: prompt is required and must be a non-empty string.';
const NEEDS_PROVIDER = 'Requires a provider configured in Settings → Image Generation.';
const SIZE = {
  type: 'string',
  enum: ALLOWED_SIZES,
  description: 'Canvas size. Defaults to the configured size; "auto" lets the provider choose.',
};
const IMAGE_PATH = { type: 'string', description: 'Absolute path of a PNG, JPG or WEBP image of at most 25 MB.' };

export const imageGenerateTool = nativeTool<{ prompt: string; size?: string; quality?: string }>(
  {
    name: 'image_generate',
    title: 'Image: Generate',
    description: `Generate a new image from a text prompt with the configured provider (by default OpenAI's ${DEFAULT_IMAGE_SETTINGS.model}). Writes it into the images folder of the user-data artifacts and returns its absolute path. ${NEEDS_PROVIDER}`,
    inputSchema: objectSchema(
      {
        prompt: { type: 'string', description: 'What the image should show.' },
        size: SIZE,
        quality: { type: 'string', enum: ALLOWED_QUALITIES, description: "Quality hint. Defaults to the provider's." },
      },
      ['prompt'],
    ),
    risks: ['network', 'write'],
    requiresApproval: false,
  },
  async ({ prompt, size, quality }, { signal }) => {
    // A prompt of spaces alone counts as missing. Otherwise the prompt is sent as it was given,
    // not trimmed.
    if (!trimmedText(prompt)) return NO_PROMPT;
    const provider = configuredProvider();
    // The provider promises at least one image, so the first needs no check. Any further ones are
    // dropped.
    const [image] = await provider.generate({ prompt, size, quality, signal });
    const path = await saveImage('gen', image);
    // Only the answer is shortened: a prompt of 81 characters shows its first 80 and an ellipsis.
    const preview = capText(prompt, PROMPT_PREVIEW_CHARS);
    return `Generated image at ${path} (model: ${provider.id}/${provider.model}, prompt: "${preview}")`;
  },
);

export const imageEditTool = nativeTool<{ prompt: string; image_path: string; mask_path?: string; size?: string }>(
  {
    name: 'image_edit',
    title: 'Image: Edit',
    description: `Edit a local image of at most 25 MB with a prompt and an optional mask. Returns the absolute path of the result. ${NEEDS_PROVIDER}`,
    inputSchema: objectSchema(
      {
        prompt: { type: 'string', description: 'The change to make.' },
        image_path: IMAGE_PATH,
        mask_path: { type: 'string', description: 'A mask PNG whose transparent pixels mark the region to edit.' },
        size: SIZE,
      },
      ['prompt', 'image_path'],
    ),
    risks: ['network', 'write', 'read'],
    requiresApproval: false,
  },
  async ({ prompt, image_path, mask_path, size }, context) => {
    if (!trimmedText(prompt)) return NO_PROMPT;
    // The paths are checked before the provider is looked up, so a bad path is reported even when
    // none is configured. The argument's name is passed along for the error message.
    const imagePath = validateExistingImagePath('image_path', image_path, workspaceOf(context));
    // A missing or empty mask stays falsy and skips the check; the provider then leaves the mask
    // out of the form.
    const maskPath = mask_path && validateExistingImagePath('mask_path', mask_path, workspaceOf(context));
    const [image] = await configuredProvider().edit({ prompt, imagePath, maskPath, size, signal: context.signal });
    return `Edited image saved to ${await saveImage('edit', image)}`;
  },
);

export const imageVariationTool = nativeTool<{ image_path: string; size?: string; n?: number }>(
  {
    name: 'image_variation',
    title: 'Image: Variation',
    description: `Make up to ${MAX_VARIATIONS} variations of a local image with the configured model. Returns their absolute paths, separated by commas. ${NEEDS_PROVIDER}`,
    inputSchema: objectSchema(
      {
        image_path: IMAGE_PATH,
        size: SIZE,
        n: { type: 'number', description: `Number of variations (default 1, at most ${MAX_VARIATIONS}).` },
      },
      ['image_path'],
    ),
    risks: ['network', 'write', 'read'],
    requiresApproval: false,
  },
  async (args, context) => {
    const imagePath = validateExistingImagePath('image_path', args.image_path, workspaceOf(context));
    // Brings `n` to a whole number from 1 to 4 instead of refusing it: 10 becomes 4, 2.9 becomes
    // 2, 0 becomes 1.
    const n = Math.max(1, Math.min(MAX_VARIATIONS, Math.trunc(args.n ?? 1)));
    const images = await configuredProvider().variation({ imagePath, n, size: args.size, signal: context.signal });
    // Saved side by side, but the paths keep the order of the images. If one cannot be saved the
    // call fails, though others may already be on disk.
    const paths = await Promise.all(images.map((image) => saveImage('var', image)));
    return `Variation image(s) saved to ${paths.join(', ')}`;
  },
);

/**
 * Throws rather than returning null, so handlers can go straight on to the call.
 */
function configuredProvider(): ImageGenProvider {
  const provider = getImageGenProvider();
  if (!provider) throw new Error('No image generation provider configured. Configure in Settings → Image Generation.');
  return provider;
}

/**
 * An empty workspace path falls back to the process's working directory, just as a missing one
 * does.
 */
function workspaceOf({ workspacePath }: ToolCallContext): string {
  return workspacePath || process.cwd();
}
