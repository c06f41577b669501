// The composer wraps what the user types. The interface and the back end both need to find it again.

/** Goes in front of the prompt that begins a task in plan mode, with its empty line. */
export const PLAN_PREAMBLE =
  '[PLAN MODE — produce a plan first, list assumptions and steps, then await my confirmation before executing.]\n\n';

const ATTACHMENT_START = /\n\n\[(?:Attachment |Indexed corpus:|Indexing |PDF )/;

export function withoutPlanPreamble(prompt: string): string {
  return prompt.startsWith(PLAN_PREAMBLE) ? prompt.slice(PLAN_PREAMBLE.length) : prompt;
}

/** The prompt without the preamble before it and the attachments behind it. */
export function typedTextOf(prompt: string): string {
  return withoutPlanPreamble(prompt).split(ATTACHMENT_START, 1)[0]?.trim() ?? '';
}
