export { Approvals } from './approvals/index.ts'
export { isNeverStartedThread } from './databases/never-started.ts'
export { checkRetiredHistoryTools } from './databases/retired-tools.ts'
export { rolloutHasDynamicTool } from './databases/rollout.ts'
export { readThreadArchiveStates, readThreadCatalog, type ThreadCatalogEntry } from './databases/thread-catalog.ts'
export { asyncAnswerText, checkAsyncAnswers } from './display/async-questions.ts'
export { agentWaitTimeout } from './display/collaboration-display.ts'
export { displayItem } from './display/display-item.ts'
export { planUpdateInteraction } from './display/plan-update.ts'
export { mergeToolSearch, toolSearchInteraction } from './display/tool-search.ts'
export { contextUsageOf } from './launch/context-usage.ts'
export { interactionInstructions } from './launch/instructions.ts'
export { buildRuntimeLaunchConfig, type LaunchHost } from './launch/launch-config.ts'
export { type McpConfig, readMcpConfig, writeMcpConfig } from './launch/mcp-config-file.ts'
export { writeModelCatalog } from './launch/model-catalog.ts'
export { directProxyLaunchConfig, gatewayProxyLaunchConfig } from './launch/model-provider.ts'
export { type ModelSettings, modelAlias } from './launch/model-settings.ts'
export { multiAgentRuntimeConfig } from './launch/multi-agent-config.ts'
export { joinLaunchConfigs, type RuntimeLaunchConfig } from './launch/override-lines.ts'
export { approvalPolicyFor, cloudPermissionPolicy } from './launch/permissions.ts'
export { attachmentAvailability, attachmentMarker } from './messages/attachment-copies.ts'
export { type AttachmentPreviewOptions, previewAttachmentCopy } from './messages/attachment-preview.ts'
export {
  hideInternalControlMessages,
  isInternalControl,
  lastVisibleUserText,
  matchesOnlyInternalControl,
} from './messages/internal-control.ts'
export { mergeHistoryItems, mergeNavigation } from './messages/merge-history.ts'
export { readSupportedImage, userMessageImages } from './messages/message-images.ts'
export { loadNavigationIndex } from './messages/navigation-index.ts'
export { isMessage, searchItems } from './messages/search-items.ts'
export { sharingHistory } from './messages/sharing-history.ts'
export { parseUserContent, userMessageRecord } from './messages/user-content.ts'
export { DirectModelProxy } from './model-proxy/direct/direct-model-proxy.ts'
export { cancelGatewayRequest } from './model-proxy/gateway/cancel-gateway-request.ts'
export { ModelGatewayProxy } from './model-proxy/gateway/model-gateway-proxy.ts'
export { ModelStreamError } from './model-proxy/gateway/model-stream-error.ts'
export { HitlBroker, settleHitlRecords, validateHitlQuestions } from './questions/index.ts'
export { applyCancelResult, recordCancelRequest } from './receipts/cancel-requests.ts'
export { type ExecutionEvent, reduceExecutionReceipt } from './receipts/execution-events.ts'
export { reconcileExecutionReceipt } from './receipts/reconcile-receipt.ts'
export { isDeliverablesCall, reconcileDeliverables, reconcileHitl } from './reconciliation/index.ts'
export { RuntimeClient } from './runtime-client.ts'
export {
  isRecoverableRuntimeFailure,
  RuntimeRpcError,
  RuntimeTransportError,
  wasNotSubmitted,
} from './runtime-errors.ts'
export { startModelSettings, verifyRuntime } from './start.ts'
export * from './tools/index.ts'
export { startWebSearch } from './tools/web/start.ts'
export { startWorkspaceShow } from './workspace-show/start.ts'
