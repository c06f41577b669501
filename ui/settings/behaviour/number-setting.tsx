import type { ComponentProps } from 'react';
import { DEFAULT_APP_SETTINGS, type KnownSettings } from '#bridge';
import { NumberRow, useSetting } from '../controls';

export const SECOND_MS = 1000;
export const MINUTE_MS = 60_000;

type NumberKey = { [Key in keyof KnownSettings]: KnownSettings[Key] extends number ? Key : never }[keyof KnownSettings];

interface NumberSettingProps extends Omit<ComponentProps<typeof NumberRow>, 'value' | 'onCommit' | 'resetTo'> {
  setting: NumberKey;
  /** How many stored units make one that is shown. */
  scale?: number;
}

/** The row of one number in the settings, with the link that resets it. */
export function NumberSetting({ setting, scale = 1, ...row }: NumberSettingProps) {
  const [stored, store] = useSetting(setting);
  return (
    <NumberRow
      value={Math.max(0, Math.round(stored / scale))}
      resetTo={DEFAULT_APP_SETTINGS[setting] / scale}
      onCommit={(shown) => store(shown * scale)}
      {...row}
    />
  );
}
