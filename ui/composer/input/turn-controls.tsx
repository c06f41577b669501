import { Square } from 'lucide-react';
import { useRef, useState } from 'react';
import { IconButton, MenuRow, PopoverMenu, SplitButton } from '#ui/kit';
import { useChatStore, useSettingsStore } from '#ui/state';

const DELIVERIES = {
  steer: { label: 'Steer', detail: 'Guide the current turn' },
  queue: { label: 'Queue', detail: 'Run after the current turn' },
};

interface TurnControlsProps {
  canSend: boolean;
  onSubmit(): void;
  onCancel(): void;
}

/** What stands in the place of Send while a turn runs. */
export function TurnControls({ canSend, onSubmit, onCancel }: TurnControlsProps) {
  const chosen = useSettingsStore((state) => state.settings.followUpBehavior);
  const turnId = useChatStore((state) => state.activeTurn?.turnId);
  const [open, setOpen] = useState(false);
  const chevron = useRef<HTMLButtonElement>(null);
  const { label } = DELIVERIES[chosen];

  return (
    <div className="inline push" data-gap="6">
      <SplitButton
        aria-label={`${label} this turn`}
        title={`${label} this turn`}
        disabled={!canSend}
        onClick={onSubmit}
        menu={{ label: 'Choose Steer or Queue', ref: chevron, 'aria-expanded': open, onClick: () => setOpen(!open) }}
      >
        {label}
      </SplitButton>
      <PopoverMenu
        open={open}
        onClose={() => setOpen(false)}
        anchorRef={chevron}
        align="top-end"
        ariaLabel="Follow-up action"
      >
        {(['steer', 'queue'] as const).map((followUpBehavior) => (
          <MenuRow
            key={followUpBehavior}
            role="menuitemradio"
            {...DELIVERIES[followUpBehavior]}
            selected={followUpBehavior === chosen}
            onSelect={() => {
              void useSettingsStore.getState().updateSettings({ followUpBehavior });
              setOpen(false);
            }}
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
