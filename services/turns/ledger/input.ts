/*
 * Checks the input items of a turn, which arrive as unknown data, and rebuilds them as typed
 * copies. The list is checked first, then each item by its type, and the path of the item, such as
 * "input[2]", travels along so that a refusal can name the exact field. Stored follow-ups pass
 * through the same checks when they are read, so a stricter rule here also applies to rows written
 * earlier.
 */
import { type Fields, type ImageFacts, type InputItem, MAX_INPUT_ITEM_CHARS } from '#bridge';
import { isRecord } from '#services/base';
import { invalidInput, isBoundedText, Refusal, unknownKey } from './refusal';

const MAX_INPUT_ITEMS = 32;
const MAX_METADATA_TEXT_LENGTH = 4096;

const IMAGE_COUNT_KEYS = ['sizeBytes', 'width', 'height'] as const;
const IMAGE_FACT_KEYS = ['mimeType', 'name', ...IMAGE_COUNT_KEYS] as const;

/**
 * Answers a copy with its fields in one fixed order, so that equal inputs have equal JSON.
 * Throws a `Refusal` for the first fault.
 */
export function validateTurnInputItems(input: unknown): InputItem[] {
  if (!Array.isArray(input) || input.length === 0 || input.length > MAX_INPUT_ITEMS) {
    throw invalidInput(`input must contain 1-${MAX_INPUT_ITEMS} ordered items`, 'input');
  }
  return input.map((item, index) => validateItem(item, `input[${index}]`));
}

function validateItem(item: unknown, path: string): InputItem {
  if (!isRecord(item) || typeof item.type !== 'string')
    throw invalidInput(`${path} must be a typed input object`, path);
  const { type } = item;

  // Reads the one field that carries the item's content, after refusing any key the type does not
  // know. The returned items call it before they check the image facts, so an unknown key is
  // reported ahead of a bad MIME type. A path with spaces around it is refused and not trimmed,
  // while text may have them.
  const content = (key: string, maxLength: number, otherKeys: readonly string[] = []): string => {
    if (unknownKey(item, ['type', key, ...otherKeys]) !== undefined) {
      throw invalidInput(`${path} contains unsupported fields`, path);
    }
    const text = item[key];
    if (isBoundedText(text, maxLength) && (key !== 'path' || text === text.trim())) return text;
    throw fault(`${path}.${key}`, 'must be non-empty and bounded');
  };

  switch (type) {
    case 'text':
      return { type, text: content('text', MAX_INPUT_ITEM_CHARS) };
    case 'image':
      return {
        type,
        imageUrl: content('imageUrl', MAX_INPUT_ITEM_CHARS, IMAGE_FACT_KEYS),
        ...validateImageMetadata(item, path),
      };
    case 'localImage':
      return {
        type,
        path: content('path', MAX_METADATA_TEXT_LENGTH, IMAGE_FACT_KEYS),
        ...validateImageMetadata(item, path),
      };
    default:
      throw unsupported(`${path}.type`, 'is not supported');
  }
}

function validateImageMetadata(item: Fields, path: string): ImageFacts {
  const { mimeType, name } = item;
  if (!isMetadataText(mimeType)) throw fault(`${path}.mimeType`, 'must be a bounded string');
  // A missing type yields undefined, which is not false, and so passes; "text/plain" yields false
  // and is refused.
  if (mimeType?.startsWith('image/') === false) throw unsupported(`${path}.mimeType`, 'must be an image MIME type');
  if (!isMetadataText(name)) throw fault(`${path}.name`, 'must be a bounded string');
  const badCount = IMAGE_COUNT_KEYS.find((key) => !isMetadataCount(item[key]));
  if (badCount) throw fault(`${path}.${badCount}`, 'must be a non-negative integer');
  // Goes through the keys in their declared order, not in the order of the input, and drops
  // undefined ones. This gives the fixed order that equal JSON depends on.
  return Object.fromEntries(IMAGE_FACT_KEYS.filter((key) => item[key] !== undefined).map((key) => [key, item[key]]));
}

function isMetadataText(value: unknown): value is string | undefined {
  return value === undefined || (typeof value === 'string' && value.length <= MAX_METADATA_TEXT_LENGTH);
}

/**
 * Zero passes; -1, 1.5, NaN and the string "10" do not.
 */
function isMetadataCount(value: unknown): boolean {
  return value === undefined || (typeof value === 'number' && Number.isSafeInteger(value) && value >= 0);
}

function fault(field: string, complaint: string): Refusal {
  return invalidInput(`${field} ${complaint}`, field);
}

/**
 * For a type that is readable but not handled, as opposed to the malformed values that fault
 * reports as invalidInput.
 */
function unsupported(field: string, complaint: string): Refusal {
  return new Refusal('unsupportedInput', `${field} ${complaint}`, { field });
}
