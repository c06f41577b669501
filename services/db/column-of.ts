/** Most tables name their columns after the fields of their records: `nextFireAt` is kept in `next_fire_at`. */
export function columnOf(field: string): string {
  return field.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);
}
