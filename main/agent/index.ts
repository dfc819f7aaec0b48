export { AgentConnection } from './connection/agent-connection.ts'
export type {
  AgentConnectionDependencies,
  AgentHost,
  BrowserMcpConnection,
  ScienceLease,
  TaskBrowserRequest,
} from './connection/dependencies.ts'
export type { AgentErrorReport, AgentTelemetry } from './connection/events.ts'
export { modelConfigRequired } from './connection/runtime/model-choice.ts'
export { toolRecordFolders } from './connection/threads/tool-records.ts'
export { mergeTurnTiming } from './connection/turn-timing.ts'
export type { CloudPermission, SendHooks } from './connection/turns/turn-starter.ts'
export { isNeverStartedThread } from './databases/never-started.ts'
export { readThreadArchiveStates, readThreadCatalog, type ThreadCatalogEntry } from './databases/thread-catalog.ts'
export { asyncAnswerText, checkAsyncAnswers } from './display/async-questions.ts'
export { displayItem } from './display/display-item.ts'
export type { EnterpriseModelStore } from './endpoints/enterprise-model-store.ts'
export { startEnterpriseModels } from './endpoints/start.ts'
export { ImageSnapshots } from './images/image-snapshots.ts'
export { buildRuntimeLaunchConfig } from './launch/launch-config.ts'
export { writeModelCatalog } from './launch/model-catalog.ts'
export { type ModelSettings, modelAlias } from './launch/model-settings.ts'
export { joinLaunchConfigs } from './launch/override-lines.ts'
export { approvalPolicyFor } from './launch/permissions.ts'
export { registerMcpConfigChannels } from './mcp/channels.ts'
export { registerMemoryChannel } from './memory/channel.ts'
export { type MemoryContext, MemoryControl } from './memory/memory-control.ts'
export type { AttachmentPreviewOptions } from './messages/attachment-preview.ts'
export {
  hideInternalControlMessages,
  isInternalControl,
  lastVisibleUserText,
  matchesOnlyInternalControl,
} from './messages/internal-control.ts'
export { parseUserContent } from './messages/user-content.ts'
export { patientRequest } from './model-proxy/patient-request.ts'
export { interruptRecord } from './questions/record-changes.ts'
export { isAnswerTo } from './questions/validate-questions.ts'
export { applyCancelResult, recordCancelRequest } from './receipts/cancel-requests.ts'
export { reduceExecutionReceipt } from './receipts/execution-events.ts'
export { reconcileExecutionReceipt } from './receipts/reconcile-receipt.ts'
export { type AttachedRecovery, attachRecovery } from './recovery/attach-recovery.ts'
export type { RecoverableConnection } from './recovery/recoverable-task.ts'
export { RuntimeClient } from './runtime-client.ts'
export {
  isRecoverableRuntimeFailure,
  RuntimeRpcError,
  RuntimeTransportError,
  wasNotSubmitted,
} from './runtime-errors.ts'
export { runtimePages } from './runtime-pages.ts'
export { registerTaskChannels } from './single-task/channels.ts'
export { guardSingleTask, startSingleTask } from './single-task/start.ts'
export { registerSkillsChannel } from './skills/channel.ts'
export { type SkillContext, SkillsCatalog } from './skills/skills-catalog.ts'
export { startModelSettings, verifyRuntime } from './start.ts'
export { startAgentHost, startImageReferences } from './start-host.ts'
export { AgentSymbolTable, childAgentMetadata, SubAgentSummaries, symbolOwnerChanged } from './sub-agents/index.ts'
export { classifySubmissionFailure, userMessageOf } from './submission-failure.ts'
export {
  checkToolArguments,
  cloudDriveToolDefinitions,
  localPlanToolDefinitions,
  maxResultLength,
} from './tools/index.ts'
export { sandboxToolDefinitions } from './tools/sandbox/definitions.ts'
export type * from './tools/tool-ports.ts'
export { startWebSearch } from './tools/web/start.ts'
export type { ResearchBrowserPort } from './workspace-show/desktop-browser-adapter.ts'
export { startWorkspaceShow } from './workspace-show/start.ts'
