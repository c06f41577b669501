// What every view is built from: the style sheet, the themes, the primitives and the overlay stack. It knows no store.

import './styles.css';

export { CodeBlock } from './content/code-block';
export { DiffHunkHeader, DiffLine } from './content/diff-hunk';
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
export { Badge, StatusDot } from './feedback/badge';
export { Banner } from './feedback/banner';
export { ErrorBoundary } from './feedback/error-boundary';
export { Progress, Spinner } from './feedback/progress';
export { StateLine } from './feedback/state-line';
export { Toast, ToastStack } from './feedback/toast';
export {
  counted,
  formatCount,
  formatElapsed,
  formatSize,
  formatSpan,
  formatTimestamp,
  spentPercent,
  withArticle,
} from './format';
export { claimKey, takesKey } from './keys';
export { onDemand } from './on-demand';
export { ConfirmHost, confirmAction } from './overlay/confirm';
export { Dialog } from './overlay/dialog';
export { controlsIn, focusComposer } from './overlay/focus';
export { FormDialog } from './overlay/form-dialog';
export { MenuRow, MenuSectionLabel, MenuSeparator } from './overlay/menu-row';
export { Modal } from './overlay/modal';
export { PopoverMenu } from './overlay/popover-menu';
export { useOverlay } from './overlay/stack';
export { type Menu, useMenu } from './overlay/use-menu';
export { canHandleAppShortcut, shortcutContext } from './shortcut-context';
export { classes, type Tone } from './styling';
export { Card, ChoiceCard } from './surfaces/card';
export { ListRow } from './surfaces/list-row';
export { Panel, Toolbar } from './surfaces/panel';
export { Disclosure, SectionHeader } from './surfaces/section-header';
export { SettingRow, SettingsSection } from './surfaces/settings';
export { THEME_PRESETS } from './theme/presets';
export { applyThemePreset, getPreset } from './theme/theme';
export { useIsShown } from './use-is-shown';
export { NARROW_VIEWPORT_QUERY, useMediaQuery } from './use-media-query';
export { useNow } from './use-now';
