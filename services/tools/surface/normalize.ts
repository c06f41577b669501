// Turns descriptors into the tool entries of a request, without the JSON Schema keywords that providers reject.

import type { Fields } from '#bridge';
import { isRecord } from '#services/base';
import { providerToolName } from './alias';

/**
 * `function.name` is the name the provider sees, which can be an alias and differ from the
 * descriptor's name.
 */
export interface ProviderToolEntry {
  type: 'function';
  function: { name: string; description: string; parameters: Fields };
}

/** The program cannot work without these, so a schema that does not fit is an error and not a dropped tool. */
const CORE_NORMALIZE_NAMES = new Set([
  ...['workspace_context', 'view_image', 'shell_command', 'apply_patch', 'verify_workspace'],
  ...['shell_list', 'shell_monitor', 'shell_stop', 'shell_output'],
]);

/** A schema means nothing without these, so they cannot be taken out. */
const STRUCTURAL_UNSUPPORTED = new Set(['$ref', 'oneOf', 'anyOf', 'allOf']);

/**
 * Taking one of these out only loosens a schema: the model is no longer told of the constraint,
 * but the rest still describes the arguments.
 */
const STRIPPED_KEYWORDS = new Set([
  ...['$schema', '$id', 'definitions', '$defs', 'patternProperties', 'if', 'then', 'else', 'not'],
  ...['dependencies', 'dependentRequired', 'dependentSchemas', 'unevaluatedProperties', 'unevaluatedItems'],
  ...['contains', 'minContains', 'maxContains', 'propertyNames', 'prefixItems'],
]);

/** Every provider gets the same entries; its id only appears in the messages. */
export function normalizeToolsForProvider(
  descriptors: { name: string; description: string; inputSchema: unknown }[],
  providerId: string,
): { tools: ProviderToolEntry[]; warnings: string[] } {
  const tools: ProviderToolEntry[] = [];
  const warnings: string[] = [];
  for (const { name, description, inputSchema } of descriptors) {
    const keyword = findStructuralUnsupported(inputSchema);
    // One unfit tool outside the core costs a warning and the others go on. An unfit core tool
    // throws, and the caller gets no entries at all.
    if (keyword || !isRecord(inputSchema)) {
      if (CORE_NORMALIZE_NAMES.has(name)) throw unfitCoreTool(name, keyword, providerId);
      const fault = keyword ? `uses unsupported structural keyword "${keyword}"` : 'missing or invalid inputSchema';
      warnings.push(`Dropping tool "${name}" — ${fault} (provider "${providerId}").`);
      continue;
    }
    const parameters = stripUnsupportedKeywords(inputSchema);
    // `parameters` is a copy, so the descriptor's own schema does not gain this type.
    parameters.type ||= 'object';
    tools.push({ type: 'function', function: { name: providerToolName(name), description, parameters } });
  }
  return { tools, warnings };
}

function unfitCoreTool(name: string, keyword: string | undefined, providerId: string): Error {
  return new Error(
    keyword
      ? `Core tool "${name}" uses unsupported JSON Schema keyword "${keyword}" which cannot be stripped. Fix the tool's inputSchema to remove this keyword before normalizing for provider "${providerId}".`
      : `Core tool "${name}" has missing or invalid inputSchema. Cannot normalize for provider "${providerId}".`,
  );
}

/**
 * Depth first, and answers the first keyword met.
 */
function findStructuralUnsupported(schema: unknown): string | undefined {
  if (!isRecord(schema)) return undefined;
  for (const key of Object.keys(schema)) {
    if (STRUCTURAL_UNSUPPORTED.has(key)) return key;
    for (const child of childSchemas(key, schema[key])) {
      const keyword = findStructuralUnsupported(child);
      if (keyword) return keyword;
    }
  }
  return undefined;
}

function childSchemas(key: string, value: unknown): unknown[] {
  // Only the values are passed on, so a property that happens to be named `anyOf` is not taken for
  // the keyword.
  if (key === 'properties' && isRecord(value)) return Object.values(value);
  // Subschemas under other keys are not searched. An `anyOf` inside `$defs` does not drop the
  // tool, since `$defs` is stripped as a whole.
  if (key !== 'items' && key !== 'additionalProperties') return [];
  return Array.isArray(value) ? value : [value];
}

function stripUnsupportedKeywords(schema: Fields): Fields {
  // The copy is shallow. Nested schemas are replaced by cleaned copies, never changed in place,
  // while values such as `required` stay shared with the original.
  const clean = { ...schema };
  for (const key in schema) {
    const value = schema[key];
    if (STRIPPED_KEYWORDS.has(key)) delete clean[key];
    else if (key === 'properties' && isRecord(value)) clean[key] = cleanProperties(value);
    else if (key === 'items' || key === 'additionalProperties') {
      clean[key] = Array.isArray(value) ? value.map(cleanChild) : cleanChild(value);
    }
  }
  return clean;
}

/**
 * Property names are not keywords: a property called `contains` stays, and only its own schema is
 * cleaned.
 */
function cleanProperties(properties: Fields): Fields {
  const clean = { ...properties };
  for (const name in properties) clean[name] = cleanChild(properties[name]);
  return clean;
}

/**
 * Values that are no schema object pass unchanged, so `additionalProperties: false` keeps its
 * meaning.
 */
function cleanChild(value: unknown): unknown {
  return isRecord(value) ? stripUnsupportedKeywords(value) : value;
}
