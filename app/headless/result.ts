/**
 * Holds the outcome of a headless run, told apart by success and then by mode, and turns it into
 * the text to print. JSON shows the whole object, including the message id that the plain text
 * leaves out. In plain text the failure is handled first, which leaves the two modes.
 */
export type HeadlessResult =
  | {
      success: true;
      mode: 'conversation';
      conversationId: string;
      messageId: string;
      model: string;
      output: string;
      durationMs: number;
    }
  | {
      success: true;
      mode: 'automation';
      automationId: string;
      label: string;
      lastResult: string | null;
      durationMs: number;
    }
  | { success: false; error: string };

export function formatHeadlessResult(result: HeadlessResult, json: boolean): string {
  if (json) return JSON.stringify(result, null, 2);
  if (!result.success) return `Error: ${result.error}`;
  const duration = `Duration: ${result.durationMs} ms`;
  if (result.mode === 'conversation') {
    return [`Conversation: ${result.conversationId}`, `Model: ${result.model}`, duration, '', result.output].join('\n');
  }
  // An empty result is treated like null.
  const outcome = result.lastResult ? `Result:\n${result.lastResult}` : 'Result: (no output recorded)';
  return [`Automation: ${result.label}`, 'Status: success', duration, outcome].join('\n');
}
