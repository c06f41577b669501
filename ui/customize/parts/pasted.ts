import { errorMessage } from '#bridge';

/** What was read from a pasted text, or what is wrong with it. */
export type Pasted<Value> = { value: Value } | { error: string };

export function pastedJson(text: string): Pasted<unknown> {
  try {
    return { value: JSON.parse(text) };
  } catch (error) {
    return { error: `Not valid JSON: ${errorMessage(error)}` };
  }
}
