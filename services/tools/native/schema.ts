import type { Fields } from '#bridge';

/** The schema of an object that has these properties and no others. */
export function objectSchema(properties: Record<string, Fields>, required?: string[]): Fields {
  return { type: 'object', properties, ...(required && { required }), additionalProperties: false };
}
