/** How a lower domain calls a higher one: it declares what it needs, and `app/slots.ts` fills that in. */
export interface Slot<T> {
  readonly name: string;
  readonly filled: boolean;
  get(): T;
  /** Returns the function that puts the harmless default back. */
  fill(value: T): () => void;
}

export function slot<T>(name: string, harmlessDefault: T): Slot<T> {
  let current = harmlessDefault;
  return {
    name,
    get filled() {
      return current !== harmlessDefault;
    },
    get: () => current,
    fill(value) {
      current = value;
      return () => {
        current = harmlessDefault;
      };
    },
  };
}
