export { AddFilesButton } from './input/add-files-button.tsx'
export { ComposerInput } from './input/composer-input.tsx'
export { focusFromBackground } from './input/focus-from-background.ts'
export { pasteRefusal } from './input/paste-refusal.ts'
export { ComposerDock } from './layout/composer-dock.tsx'
export { splitFromPx } from './layout/conversation-width.ts'
export { SplitConversationLayout } from './layout/split-conversation-layout.tsx'
export { SubAgentSplitView } from './layout/sub-agent-split-view.tsx'
export { EffortMenu, PermissionMenu } from './menus/choice-menus.tsx'
export {
  cloudPermissionModes,
  localPermissionModes,
  normalizeReasoningEffort,
  reasoningEfforts,
} from './menus/choices.ts'
export { ContextUsageRing } from './menus/context-usage-ring.tsx'
export { systemDefaultModel } from './menus/model-choice.ts'
export { CloudModelBadge, ModelMenu } from './menus/model-menu.tsx'
export { HitlAnswerForm } from './questions/hitl-answer-form.tsx'
export { PendingQueueTray } from './queue/pending-queue-tray.tsx'
export { UserMessageRail } from './rail/user-message-rail.tsx'
export { SessionComposer } from './session/session-composer.tsx'
export { onSingleClick } from './session/single-click.ts'
export { useArchivedSession } from './session/use-archived-session.ts'
