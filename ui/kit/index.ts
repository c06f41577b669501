// What every view is built from: the style sheet, the themes, the primitives and the overlay stack. It knows no store.

import './styles.css';

export { CodeBlock } from './content/code-block';
export { DiffHunk, DiffHunkHeader, DiffLine } from './content/diff-hunk';
export { FileRef, Markdown } from './content/markdown';
export { Pre, showInvisible, ToolArguments } from './content/pre';
export { Table } from './content/table';
export { VirtualList, type VirtualListProps } from './content/virtual-list';
export { Button, IconButton, Link, SplitButton } from './controls/button';
export { type Option, Select, TextArea, TextField } from './controls/field';
export { Caret, Icon, Logo } from './controls/icon';
export { ResizeHandle } from './controls/resize-handle';
export { Segmented } from './controls/segmented';
export { Slider } from './controls/slider';
export { Tabs } from './controls/tabs';
export { Checkbox, Radio, Switch } from './controls/toggle';
export { useResizeDrag } from './controls/use-resize-drag';
export { Badge, StatusDot } from './feedback/badge';
export { Banner } from './feedback/banner';
export { ErrorBoundary } from './feedback/error-boundary';
export { Progress, Spinner } from './feedback/progress';
export { StateLine } from './feedback/state-line';
export { Toast, ToastStack } from './feedback/toast';
export { counted, formatElapsed, formatSize, formatTimestamp, spentPercent, withArticle } from './format';
export { claimKey, takesKey } from './keys';
export { onDemand } from './on-demand';
export { ConfirmHost, confirmAction } from './overlay/confirm';
export { Dialog } from './overlay/dialog';
export { containDialogTab, controlsIn, focusComposer, useDialogFocus } from './overlay/focus';
export { MenuRow, MenuSectionLabel, MenuSeparator } from './overlay/menu-row';
export { Modal } from './overlay/modal';
export { focusableItems, PopoverMenu } from './overlay/popover-menu';
export { computePosition, type PopoverAlign } from './overlay/position';
export { hasOpenOverlay, type Layer, useOverlay } from './overlay/stack';
export { canHandleAppShortcut, shortcutContext } from './shortcut-context';
export { classes, type Tone } from './styling';
export { Card, ChoiceCard } from './surfaces/card';
export { ListRow } from './surfaces/list-row';
export { Panel, Toolbar } from './surfaces/panel';
export { Disclosure, SectionHeader } from './surfaces/section-header';
export { SettingRow, SettingsSection } from './surfaces/settings';
export { THEME_PRESETS, type ThemePreset, type ThemeTokens } from './theme/presets';
export {
  applyThemePreset,
  DEFAULT_PRESET_ID,
  DEFAULT_THEME_MODE,
  getActiveTokens,
  getPreset,
  type ThemeMode,
} from './theme/theme';
export { useIsShown } from './use-is-shown';
export { NARROW_VIEWPORT_QUERY, useMediaQuery } from './use-media-query';
export { useNow } from './use-now';
