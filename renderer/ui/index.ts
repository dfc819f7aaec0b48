export { classNames } from './class-names.ts'
export { Button, type ButtonProps, CloseButton, IconButton } from './controls/button.tsx'
export { Field, InlineError, Label } from './controls/field.tsx'
export { overlongText, refuseOverlongText } from './controls/overlong-text.ts'
export { TabList } from './controls/tabs.tsx'
export { Input, NativeSelect, SearchInput, Textarea } from './controls/text-fields.tsx'
export { Checkbox, Segmented, Switch } from './controls/toggles.tsx'
export { Avatar } from './display/avatar.tsx'
export { Card, CardContent } from './display/card.tsx'
export { EmptyState } from './display/empty-state.tsx'
export { Icon, type IconSource, type Tone } from './display/icon.tsx'
export { type IconName, iconRegistry } from './display/icon-registry.ts'
export { Notice, NoticeFooter, RetryNotice } from './display/notice.tsx'
export { RowButton } from './display/row.tsx'
export { focusUnlessWriting } from './focus-unless-writing.ts'
export { isComposing, isEnter, isUndoKey, keepComposingEnter, openMenuByKey } from './keys.ts'
export type { Code, Drawing } from './markdown/elements.tsx'
export { asksForNewWindow, type OpenWebLink } from './markdown/link-clicks.ts'
export { Markdown } from './markdown/markdown.tsx'
export { MessageBody } from './markdown/message-body.tsx'
export { FileLinkContext, MessageLink, type OpenFile } from './markdown/message-link.tsx'
export { useColouredCode } from './markdown/use-coloured-code.ts'
export {
  AlertDialogCancel,
  AlertDialogContent,
  Dialog,
  Dialog as AlertDialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from './overlays/dialog.tsx'
export { FloatingMenu } from './overlays/floating-menu.tsx'
export {
  ContextMenu,
  ContextMenuContent,
  ContextMenuItem,
  ContextMenuTrigger,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from './overlays/menu.tsx'
export { moveInMenu } from './overlays/menu-arrows.ts'
export { findNextTabStop, keepTabInside, tabStopsIn } from './overlays/tab-stops.ts'
export { Tooltip, TooltipContent, TooltipTrigger } from './overlays/tooltip.tsx'
export { PageTurner, type PageTurnerProps } from './patterns/page-turner.tsx'
export { Section, SettingRow } from './patterns/settings.tsx'
export { hasShortcutKey, isMac } from './shortcuts.ts'
export { useSharedRef } from './use-shared-ref.ts'
