/*
 * Turns a memory's fields into Markdown with front matter and back, reading leniently: a missing
 * name or an unknown type gets a fallback instead of an error.
 */
import { isMemoryType, type MemoryFile, type MemoryType } from '#bridge';
import { isRecord, parseFrontMatter, serializeFrontMatter, trimmedText } from '#services/base';

/** What a memory's file says. */
export type MemoryText = Pick<MemoryFile, 'name' | 'description' | 'type' | 'body'>;

export function serializeMemoryMarkdown({ name, description, type, body }: MemoryText): string {
  return serializeFrontMatter({ name, description: description.trim(), metadata: { type } }, body);
}

/**
 * The outer `type` counts only when `metadata` is no record: `metadata: { type: note }` beside
 * `type: user` gives 'project'.
 */
export function parseMemoryMarkdown(text: string, fallbackName: string): MemoryText {
  const { data, body } = parseFrontMatter(text);
  return {
    name: trimmedText(data.name) || fallbackName,
    description: trimmedText(data.description),
    type: asMemoryType(isRecord(data.metadata) ? data.metadata.type : data.type),
    body,
  };
}

export function asMemoryType(value: unknown): MemoryType {
  return isMemoryType(value) ? value : 'project';
}
