/*
 * Decides whether the argument text of a tool call can be used, before anything runs. The text
 * passes through stages: empty, not JSON, not an object, unknown tool, not fitting the schema. The
 * first that applies ends the call with a refusal in JSON that tells the model what to correct;
 * otherwise the parsed arguments go on. The refusals for empty, unparsable and schema-breaking
 * arguments also leave a trace.
 */
import type { ApiToolCall, Fields, ToolDescriptor } from '#bridge';
import { cutText, isRecord, parseJson, redactSecrets } from '#services/base';
import { trace } from '#services/db';
import { requiredFields, TOOL_SEARCH_TOOL, TOOL_SEARCH_TOOL_NAME, validateToolArguments } from '#services/tools';
import type { CallingTurn, GateAnswer } from './call';

/**
 * Compared with the trimmed text, so " null " counts as empty too, but "{ }" does not.
 */
const EMPTY_TEXTS = ['', '{}', 'null'];
const EMPTY_DIAGNOSIS =
  'Your tool call arrived with empty parameters — this typically means your reasoning/thinking consumed the entire ' +
  'output token budget before the tool-call content could be emitted. Shorten your chain-of-thought drastically and ' +
  'retry. Write the tool parameters FIRST, reason less.';

/** `tool` is what the registry holds under the call's name. */
export function checkArguments(call: ApiToolCall, tool: ToolDescriptor | undefined, turn: CallingTurn): GateAnswer {
  const { name, arguments: text } = call.function;
  const about = { callId: call.id, conversationId: turn.conversationId, toolName: name };
  const trimmed = text.trim();

  const required = requiredFields(tool?.inputSchema);
  // Applies just to tools with required fields, since for the others an empty object is a proper
  // call. A "null" for a tool without required fields goes on and is refused further down for not
  // being an object.
  if (required.length > 0 && EMPTY_TEXTS.includes(trimmed)) {
    trace('resolveToolCall.empty-params-detected', { ...about, rawArgs: trimmed, requiredFields: required });
    return refuse('empty_tool_parameters', {
      tool: name,
      required_fields: required,
      diagnosis: EMPTY_DIAGNOSIS,
      hint: 'Do not re-plan. Emit the tool call immediately with minimal reasoning.',
    });
  }

  // Some providers send no text at all for a tool without arguments.
  const args = trimmed === '' ? {} : parseJson(text);
  // Undefined means that the text is not JSON. The text "null" parses to null and so passes this
  // check.
  if (args === undefined) {
    // Secrets are redacted before the text is cut, because one cut in half might no longer be
    // recognised.
    trace('resolveToolCall.argument-parse-failed', { ...about, rawArgsPreview: cutText(redactSecrets(text), 200) });
    return refuse('argument_parse_failed', {
      tool: name,
      message: 'The arguments for this tool call were not valid JSON. Re-issue the call with corrected arguments.',
      raw_arguments: cutText(text, 2000),
    });
  }
  if (!isRecord(args)) {
    return refuse('argument_validation_failed', { details: ['Tool arguments must be a JSON object.'] });
  }
  // The search tool may be called without a registry entry; its schema then comes from its own
  // definition below.
  if (!tool && name !== TOOL_SEARCH_TOOL_NAME) {
    const message = 'Tool is not registered. Discover an available tool before calling it.';
    return refuse('unknown_tool', { tool: name, message });
  }

  // Checks against the schema of the registered tool, if there is one, so a registry entry takes
  // precedence over the built-in search definition.
  const validation = validateToolArguments(name, args, tool ? tool.inputSchema : TOOL_SEARCH_TOOL.function.parameters);
  if (validation.valid) return { args };
  trace('resolveToolCall.validation-failed', { ...about, errors: validation.errors });
  return refuse('argument_validation_failed', {
    details: validation.errors,
    hint: 'Check the tool schema and retry with corrected arguments.',
  });
}

function refuse(error: string, details: Fields): GateAnswer {
  return { refusal: JSON.stringify({ error, ...details }) };
}
