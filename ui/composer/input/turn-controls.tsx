/*
 * Offers the two things that can be done during a turn: submit the text as a follow-up, or stop
 * the turn. Choosing Steer or Queue in the menu sends nothing; it changes a setting, from which
 * the button takes its label and the submitting its mode.
 */
import { Square } from 'lucide-react';
import { IconButton, MenuRow, PopoverMenu, SplitButton, useMenu } from '#ui/kit';
import { useChatStore, useSettingsStore } from '#ui/state';

/**
 * The keys are the values of the `followUpBehavior` setting, so a new one needs an entry here and
 * in the menu's list.
 */
const DELIVERIES = {
  steer: { label: 'Steer', detail: 'Guide the current turn' },
  queue: { label: 'Queue', detail: 'Run after the current turn' },
};

interface TurnControlsProps {
  /**
   * Disables only the follow-up button; stopping stays possible with an empty draft.
   */
  canSend: boolean;
  onSubmit(): void;
  onCancel(): void;
}

/** What stands in the place of Send while a turn runs. */
export function TurnControls({ canSend, onSubmit, onCancel }: TurnControlsProps) {
  const chosen = useSettingsStore((state) => state.settings.followUpBehavior);
  // Serves the tooltip alone, which does without the id when there is none.
  const turnId = useChatStore((state) => state.activeTurn?.turnId);
  const menu = useMenu('top-end');
  const { label } = DELIVERIES[chosen];

  return (
    <div className="inline push" data-gap="6">
      <SplitButton
        aria-label={`${label} this turn`}
        title={`${label} this turn`}
        disabled={!canSend}
        onClick={onSubmit}
        menu={{ label: 'Choose Steer or Queue', ...menu.button }}
      >
        {label}
      </SplitButton>
      <PopoverMenu {...menu.popover} ariaLabel="Follow-up action">
        {(['steer', 'queue'] as const).map((followUpBehavior) => (
          <MenuRow
            key={followUpBehavior}
            role="menuitemradio"
            {...DELIVERIES[followUpBehavior]}
            selected={followUpBehavior === chosen}
            onSelect={menu.closeAnd(() => useSettingsStore.getState().updateSettings({ followUpBehavior }))}
          />
        ))}
      </PopoverMenu>
      <IconButton
        icon={Square}
        iconSize="xs"
        filled
        variant="secondary"
        label="Stop current turn"
        title={turnId ? `Stop turn ${turnId}` : 'Stop current turn'}
        onClick={() => onCancel()}
      />
    </div>
  );
}
