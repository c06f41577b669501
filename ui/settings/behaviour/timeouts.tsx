/*
 * Edits two time limits, one for a silent provider stream and one for a single MCP call. Both rows
 * share the same scale, rule and units, so they treat 0 and small values alike. `NumberSetting`
 * does the conversion between seconds and stored milliseconds.
 */
import { SettingsSection } from '#ui/kit';
import { type NumberRule, SettingsPage, wholeNumber } from '../controls';
import { NumberSetting, SECOND_MS } from './number-setting';

/**
 * In seconds, because the rule sees the typed figure before it is scaled.
 */
const FLOOR_SECONDS = 5;

/** Only an exact 0 switches a limit off. */
const offOrAboveFloor: NumberRule = (typed) => (typed ? wholeNumber(FLOOR_SECONDS)(typed) : 0);

/**
 * Typing 30 stores 30,000. Zero stays zero after scaling, so the value that disables a limit
 * survives the conversion.
 */
const IN_SECONDS = { scale: SECOND_MS, rule: offOrAboveFloor, unit: 'seconds (0 = disable)', resetUnit: 's' };

export function StreamingTimeoutsSettings() {
  return (
    <SettingsPage
      title="Streaming & Timeouts"
      description="These caps prevent a long research session from grinding indefinitely when a provider stalls or an MCP server hangs. 0 disables a specific cap; non-zero values are clamped to a safe floor."
    >
      <SettingsSection title="Provider stream">
        <NumberSetting
          setting="streamInactivityMs"
          label="SSE inactivity watchdog"
          hint="How long the chat stream may sit without receiving a chunk before being aborted and retried. Catches half-open provider sockets where tokens stop flowing but the connection never closes."
          {...IN_SECONDS}
        />
      </SettingsSection>
      <SettingsSection title="MCP tools">
        <NumberSetting
          setting="mcpCallTimeoutMs"
          label="Per-call MCP timeout"
          hint="Maximum wait for any single MCP tool call. Long-running tools that send progress notifications reset this timer; truly silent stalls trip it. 0 falls back to the MCP SDK default."
          {...IN_SECONDS}
        />
      </SettingsSection>
    </SettingsPage>
  );
}
