/*
 * Shows whether the composer works in chat, coding or plan mode, and lets coding and planning be
 * switched separately. Coding is an application setting. Planning belongs to the open task, or to
 * a flag in the interface store while there is none. The button sums both up in one word.
 */
import { useState } from 'react';
import { Button, MenuRow, MenuSeparator, PopoverMenu, StatusDot, useMenu } from '#ui/kit';
import { toast, useChatStore, useSettingsStore, useUiStore } from '#ui/state';
import { usePlanMode } from '../input/plan-mode';

export function WorkingModeMenu() {
  const menu = useMenu('top-start');
  const isCoding = useSettingsStore((state) => state.settings.agenticCodingMode);
  const taskPlan = usePlanMode();
  // Either source is enough, since the flag covers the time before a task exists.
  const isPlanning = useUiStore((state) => state.planMode) || taskPlan.active;
  // Planning hides coding on the button: with both on it reads "Plan", although the coding row
  // still says "On".
  const mode = isPlanning ? 'Plan' : isCoding ? 'Coding' : 'Chat';
  const [isChanging, setChanging] = useState(false);
  // Shared by the settings row and a right-click on the coding row.
  const openCodingSettings = menu.closeAnd(() => useUiStore.getState().openSettings('agenticCoding'));

  async function togglePlan(): Promise<void> {
    // The row is only marked as disabled for assistive technology and still reports clicks, so
    // repeated ones are stopped here.
    if (isChanging) return;
    // A task keeps its own plan mode. The interface's flag stands in only until there is one.
    if (!useChatStore.getState().activeConversationId) return useUiStore.getState().setPlanMode(!isPlanning);
    setChanging(true);
    // A failed change is reported as a false result, and the flag below is then cleared so that
    // the user can try again.
    if (!(await taskPlan.toggle())) toast.error('Could not change plan mode.');
    setChanging(false);
  }

  // Neither toggle closes the menu, so both modes can be set in one visit.
  return (
    <>
      <Button {...menu.button} size="sm" caret="down" aria-label={`Working mode: ${mode}`}>
        {mode}
      </Button>
      <PopoverMenu {...menu.popover} ariaLabel="Working mode" width={240}>
        <CodingModeToggle isOn={isCoding} onConfigure={openCodingSettings} />
        {/* A disabled button would drop the focus out of the menu. */}
        <MenuRow
          role="menuitemcheckbox"
          aria-checked={isPlanning}
          aria-disabled={isChanging}
          leading={<StatusDot tone={isPlanning ? 'accent' : 'muted'} />}
          label="Plan before editing"
          status={<small>{isPlanning ? 'On' : 'Off'}</small>}
          onSelect={togglePlan}
        />
        <MenuSeparator />
        <MenuRow label="Coding settings" onSelect={openCodingSettings} />
      </PopoverMenu>
    </>
  );
}

/**
 * Holds no state: the row shows the setting it is given, and a click writes the opposite to the
 * settings store.
 */
function CodingModeToggle({ isOn, onConfigure }: { isOn: boolean; onConfigure(): void }) {
  const explanation = isOn
    ? 'Agentic coding mode is ON · click to turn off'
    : 'Turn on agentic coding mode (coding contract, coding skills and composer)';
  return (
    <MenuRow
      role="menuitemcheckbox"
      aria-checked={isOn}
      leading={<StatusDot tone={isOn ? 'accent' : 'muted'} />}
      label="Coding"
      status={<small aria-hidden>{isOn ? 'On' : 'Off'}</small>}
      title={`${explanation} · right-click to configure`}
      onSelect={() => useSettingsStore.getState().updateSettings({ agenticCodingMode: !isOn })}
      onContextMenu={(event) => {
        // Keeps the default context menu from appearing along with the settings.
        event.preventDefault();
        onConfigure();
      }}
    />
  );
}
