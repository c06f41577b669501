import { type AriaAttributes, createContext, type ReactNode, use } from 'react';

/** The ids by which a `SettingRow` names and describes its control. */
export const RowLabel = createContext<{ id: string; 'aria-describedby'?: string } | undefined>(undefined);

/** Those ids, for a control that has no name of its own. */
export function useRowLabel(label: ReactNode, attributes: AriaAttributes) {
  return label || attributes['aria-label'] || attributes['aria-labelledby'] ? undefined : use(RowLabel);
}
