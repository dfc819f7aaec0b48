// Every channel between the window and the main process, once. The bridge script, the gate and the fakes are made from
// these tables. A channel whose requests have a `kind` names its results with `answersByKind`, as `vrd:business-draft`
// does.

import type {
  AccountModelCatalog,
  AgreementVersions,
  AuthDiagnosticEvent,
  AvatarLibrary,
  BusinessChangesEvent,
  BusinessReply,
  BusinessRequest,
  BusinessRequestEvent,
  BusinessSyncRequest,
  CancelBusinessRequest,
  DesktopNotice,
  LegalDocument,
  LegalDocumentKey,
  LogoutRequest,
  PasswordRecoveryAnswer,
  PasswordRecoveryRequest,
  QaExperienceRequest,
  QaExperienceState,
  RecoverAccountRequest,
  RegistrationRequest,
  SettledAccountState,
  SignInRequest,
  SmsCodeReceipt,
  SmsCodeRequest,
  ViewingRequest,
} from '../account/index.ts'
import type {
  EnterpriseModelRequest,
  EnterpriseModelView,
  McpConfigUpdate,
  McpConfigView,
  MemoryResetRequest,
  MemorySnapshot,
  RecentWorkspace,
  SkillsRequest,
  SkillsResults,
  ThreadHistoryEntry,
  WorkspaceShowReply,
  WorkspaceShowRequest,
} from '../agent/index.ts'
import type { AppSnapshot } from '../app-snapshot.ts'
import type { BrowserRecent, BrowserTaskState, ResearchBrowserEvent, ResearchBrowserRequest } from '../browser/index.ts'
import type {
  AvatarReadRequest,
  AvatarReply,
  AvatarSubscription,
  AvatarsChangedEvent,
  CollaborationImage,
  CollaborationImageReply,
  CollaborationImageRequest,
  ConversationViewRequest,
  ConversationViewSnapshot,
  ResearchGroupAnswers,
  ResearchGroupDraft,
  ResearchGroupDraftRequest,
  ResearchGroupQuery,
  ResearchGroupReceipt,
  ResearchGroupSendRequest,
} from '../collaboration/index.ts'
import type {
  BlenderAction,
  ComponentAction,
  ComponentStatus,
  DirectoryAnswer,
  DirectoryRequest,
  SandboxAnswers,
  SandboxJob,
  SandboxJobAddress,
  SandboxQuery,
  SandboxSubmission,
  ScienceAction,
} from '../components/index.ts'
import type {
  ApprovalInput,
  ConversationSearchPage,
  ConversationSearchRequest,
  ConversationState,
  InspectedImage,
  InspectImageRequest,
  PreviewAttachmentRequest,
  TurnInput,
  Workspace,
  WorkspaceEntry,
} from '../conversation/index.ts'
import type { DraftAnswers, WindowDraftRequest } from '../drafts/index.ts'
import type {
  CloudDriveAction,
  CloudDriveAnswers,
  CloudDropAnswers,
  CloudDropRequest,
  CloudTransferAnswers,
  CloudTransferRequest,
  DragTicket,
  LibraryListing,
  PrepareDragRequest,
  ResourceTransferAnswers,
  ResourceTransferRequest,
} from '../drive/index.ts'
import type { ErrorReport, ErrorReportReceipt } from '../error-report.ts'
import type {
  AttachmentInput,
  FileActionRequest,
  FileActionResults,
  ImageMenuRequest,
  ImagePoint,
  LocalPreviewRequest,
  LocalPreviewState,
  PreviewFile,
  SequencePreviewReply,
  SequencePreviewRequest,
  StagedAttachment,
  VersionedPreviewFile,
} from '../files/index.ts'
import type { LocalStorageProgress } from '../local-storage-progress.ts'
import type { DiagnosticsStatus } from '../observation.ts'
import type { LocalPlanRequest, LocalPlanResults, PlanMigrationRequest, PlanMigrationStatus } from '../plans/index.ts'
import type { DesktopSection, WindowPreferencesRecord, WindowPresence } from '../presence.ts'
import type { ProjectOrganization, ProjectOrganizationRequest } from '../projects/index.ts'
import type { DeviceRequest, DeviceState } from '../remote/index.ts'
import type { RuntimeStatus, ThirdPartyNotice } from '../runtime-status.ts'
import type { AppSettingsResult, AppSettingsUpdate } from '../settings/index.ts'
import type { AnswerFeedbackAnswers, AnswerFeedbackRequest, ShareAnswers, ShareRequest } from '../sharing/index.ts'
import type { AnnouncementReceipt, NoticeState, PublicChannel, UpdateState } from '../updates/index.ts'
import type {
  AppsLayout,
  AppsLayoutRequest,
  AttentionCounts,
  BrowserTaskControlRequest,
  FileTreeView,
  FileTreeViewRequest,
  PlanOptions,
  TaskOverview,
  ViewStatePatch,
  ViewStateRequest,
  WorkbenchRequest,
  WorkbenchResults,
} from '../workbench/index.ts'
import { push, request } from './entries.ts'
import type { BridgeResult } from './result.ts'

/** Requests that pass the gate and answer with a `BridgeResult`. */
export const gatedRequests = {
  // Desktop core
  'vrd:activity-reading': request('activityReading')
    .takes<{ revision: number; id: string; visible: boolean }>()
    .answers<null>(),
  'vrd:desktop-presence': request('desktopPresence').answers<WindowPresence>(),
  'vrd:window-preferences': request('windowPreferences')
    .takes<Pick<WindowPreferencesRecord, 'closeAction'> | undefined>()
    .answers<WindowPreferencesRecord>(),
  'vrd:desktop-open-conversation': request('openDesktopConversation').takes<DesktopNotice>().answers<null>(),
  'vrd:workspace-show-reply': request('workspaceShowReply').takes<WorkspaceShowReply>().answers<null>(),
  'vrd:copy-text': request('copyText').takes<string>().answers<null>(),
  'vrd:choose-project-directory': request('chooseProjectDirectory').answers<string | null>(),
  'vrd:choose-local-file': request('chooseLocalFile').answers<string | null>(),
  'vrd:open-external-link': request('openExternalLink').takes<string>().answers<null>(),
  'vrd:app-settings': request('appSettings').takes<AppSettingsUpdate | undefined>().answers<AppSettingsResult>(),
  'vrd:mcp-choose-python': request('chooseMcpPython').answers<string | null>(),
  'vrd:mcp-choose-repository': request('chooseMcpRepository').answers<string | null>(),
  'vrd:snapshot': request('snapshot').answers<AppSnapshot>(),
  'vrd:recover-account': request('recoverAccount').takes<RecoverAccountRequest>().answers<SettledAccountState>(),
  'vrd:access-feature': request('accessFeature').takes<string>().answers<never>(),
  'vrd:runtime-check': request('runtimeCheck').answers<RuntimeStatus>(),
  'vrd:third-party-notices': request('thirdPartyNotices').answers<ThirdPartyNotice[]>(),
  'vrd:open-download-page': request('openDownloadPage').answers<null>(),
  'vrd:install-update': request('installUpdate').answers<UpdateState>(),

  // Account and services
  'vrd:desktop-viewing': request('desktopConversation').takes<ViewingRequest>().answers<null>(),
  'vrd:business-sync': request('businessSync').takes<BusinessSyncRequest>().answers<null>(),
  'vrd:recover-connection': request('recoverConnection').answers<null>(),
  'vrd:business-request': request('businessRequest').takes<BusinessRequest>().answers<BusinessReply>(),
  'vrd:business-diagnostics': request('businessDiagnostics').answers<BusinessRequestEvent[]>(),
  'vrd:auth-diagnostics': request('authDiagnostics').answers<AuthDiagnosticEvent[]>(),
  'vrd:cancel-business-request': request('cancelBusinessRequest').takes<CancelBusinessRequest>().answers<null>(),
  'vrd:model-catalog': request('modelCatalog').answers<AccountModelCatalog>(),
  'vrd:qa-experience': request('qaExperience').takes<QaExperienceRequest>().answers<QaExperienceState>(),
  'vrd:login': request('login').takes<SignInRequest>().answers<SettledAccountState>(),
  'vrd:register': request('register').takes<RegistrationRequest>().answers<SettledAccountState>(),
  'vrd:password-recovery': request('passwordRecovery')
    .takes<PasswordRecoveryRequest>()
    .answers<PasswordRecoveryAnswer>(),
  'vrd:registration-code': request('registrationCode').takes<SmsCodeRequest>().answers<SmsCodeReceipt>(),
  'vrd:avatar-library': request('avatarLibrary').answers<AvatarLibrary>(),
  'vrd:registration-agreements': request('registrationAgreements').answers<AgreementVersions>(),
  'vrd:registration-document': request('registrationDocument').takes<LegalDocumentKey>().answers<LegalDocument>(),
  'vrd:logout': request('logout').takes<LogoutRequest | undefined>().answers<SettledAccountState>(),

  // Agent
  'vrd:skills': request('skills').takes<SkillsRequest>().answersByKind<SkillsResults>(),
  'vrd:memory': request('memory').takes<MemoryResetRequest | undefined>().answers<MemorySnapshot>(),
  'vrd:mcp-config': request('mcpConfig').answers<McpConfigView>(),
  'vrd:mcp-config-update': request('updateMcpConfig').takes<McpConfigUpdate>().answers<McpConfigView>(),
  'vrd:add-attachment': request('addAttachment').takes<AttachmentInput>().answers<StagedAttachment>(),
  'vrd:remove-attachment': request('removeAttachment').takes<string>().answers<null>(),
  'vrd:recent-workspaces': request('recentWorkspaces').answers<RecentWorkspace[]>(),
  'vrd:select-recent-workspace': request('selectRecentWorkspace').takes<string>().answers<Workspace>(),
  'vrd:task-state': request('taskState').answers<ConversationState>(),
  'vrd:task-start': request('taskStart').takes<TurnInput | string>().answers<ConversationState>(),
  'vrd:task-stop': request('taskStop').answers<ConversationState>(),
  'vrd:task-new': request('taskNew').answers<ConversationState>(),
  'vrd:task-history': request('taskHistory').answers<ThreadHistoryEntry[]>(),
  'vrd:task-resume': request('taskResume').takes<string>().answers<ConversationState>(),
  'vrd:task-approve': request('taskApprove').takes<ApprovalInput>().answers<ConversationState>(),
  'vrd:model-status': request('modelStatus').answers<ConversationState>(),
  'vrd:enterprise-model': request('enterpriseModel').takes<EnterpriseModelRequest>().answers<EnterpriseModelView>(),
  'vrd:workspace-files': request('workspaceFiles').takes<string>().answers<WorkspaceEntry[]>(),
  'vrd:read-local-file': request('readLocalFile').takes<string>().answers<PreviewFile>(),
  'vrd:open-workspace': request('openWorkspace').answers<Workspace | null>(),

  // Sessions and projects
  'vrd:file-tree-view': request('fileTreeView').takes<FileTreeViewRequest>().answers<FileTreeView>(),
  'vrd:inspect-image': request('inspectImage').takes<InspectImageRequest>().answers<InspectedImage>(),
  'vrd:preview-attachment': request('previewAttachment')
    .takes<PreviewAttachmentRequest>()
    .answers<VersionedPreviewFile>(),
  'vrd:workbench-view-state': request('workbenchViewState').takes<ViewStateRequest>().answers<ViewStatePatch>(),
  'vrd:workbench': request('workbench').takes<WorkbenchRequest>().answersByKind<WorkbenchResults>(),
  'vrd:workbench-plan-options': request('workbenchPlanOptions').takes<{ projectId: string }>().answers<PlanOptions>(),
  'vrd:conversation-search': request('conversationSearch')
    .takes<ConversationSearchRequest>()
    .answers<ConversationSearchPage>(),
  'vrd:agent-attention': request('agentAttention').answers<AttentionCounts>(),
  'vrd:hitl-heartbeat': request('hitlHeartbeat').answers<null>(),
  'vrd:apps-layout': request('appsLayout').takes<AppsLayoutRequest>().answers<AppsLayout>(),
  'vrd:project-organization': request('projectOrganization')
    .takes<ProjectOrganizationRequest>()
    .answers<ProjectOrganization>(),
  'vrd:business-draft': request('businessDraft').takes<WindowDraftRequest>().answersByKind<DraftAnswers>(),

  // Files and previews
  'vrd:browser-preview': request('browserPreview').takes<LocalPreviewRequest>().answers<null>(),
  'vrd:image-menu': request('imageMenu').takes<ImageMenuRequest>().answers<void>(),
  'vrd:copy-image-at': request('copyImageAt').takes<ImagePoint>().answers<void>(),
  'vrd:file-action': request('fileAction').takes<FileActionRequest>().answersByKind<FileActionResults>(),
  'vrd:sequence-preview': request('sequencePreview').takes<SequencePreviewRequest>().answers<SequencePreviewReply>(),

  // Research browser
  'vrd:research-browser': request('researchBrowser').takes<ResearchBrowserRequest>().answers<BrowserTaskState>(),
  'vrd:browser-recents': request('browserRecents').answers<BrowserRecent[]>(),

  // Cloud drive and library
  'vrd:file-drag-prepare': request('prepareExternalFileDrag').takes<PrepareDragRequest>().answers<DragTicket>(),
  'vrd:file-drag-drop': request('resolveProjectFileDrop')
    .takes<{ paths: string[]; projectId: string }>()
    .answers<string | null>(),
  'vrd:resource-transfer': request('resourceTransfer')
    .takes<ResourceTransferRequest>()
    .answersByKind<ResourceTransferAnswers>(),
  'vrd:cloud-transfer-tasks': request('cloudTransferTasks')
    .takes<CloudTransferRequest>()
    .answersByKind<CloudTransferAnswers>(),
  'vrd:cloud-drop': request('cloudUploadDrop').takes<CloudDropRequest>().answersByKind<CloudDropAnswers>(),
  'vrd:cloud-transfer': request('cloudTransfer').takes<CloudDriveAction>().answersByKind<CloudDriveAnswers>(),
  'vrd:cloud-preview': request('cloudPreview').takes<{ nodeId: string }>().answers<PreviewFile>(),
  'vrd:library-preview': request('libraryPreview').takes<number>().answers<PreviewFile>(),
  'vrd:library-list': request('libraryList').takes<number | null>().answers<LibraryListing>(),

  // Collaboration
  'vrd:collaboration-view': request('collaborationView')
    .takes<ConversationViewRequest>()
    .answers<ConversationViewSnapshot[]>(),
  'vrd:avatar-read': request('avatarRead').takes<AvatarReadRequest>().answers<AvatarReply>(),
  'vrd:avatar-subscribe': request('avatarSubscribe').takes<AvatarSubscription>().answers<null>(),
  'vrd:collaboration-image': request('collaborationImage')
    .takes<CollaborationImageRequest>()
    .answers<CollaborationImageReply>(),
  'vrd:collaboration-images-warm': request('warmCollaborationImages').takes<number>().answers<CollaborationImage[]>(),
  'vrd:collaboration-query': request('collaborationQuery')
    .takes<ResearchGroupQuery>()
    .answersByKind<ResearchGroupAnswers>(),
  'vrd:collaboration-draft': request('collaborationDraft')
    .takes<ResearchGroupDraftRequest>()
    .answers<ResearchGroupDraft>(),
  'vrd:collaboration-send': request('collaborationSend')
    .takes<ResearchGroupSendRequest>()
    .answers<ResearchGroupReceipt>(),

  // Sharing
  'vrd:share': request('share').takes<ShareRequest>().answersByKind<ShareAnswers>(),
  'vrd:answer-feedback': request('answerFeedback')
    .takes<AnswerFeedbackRequest>()
    .answersByKind<AnswerFeedbackAnswers>(),

  // Plans
  'vrd:cloud-plan-migration': request('cloudPlanMigration')
    .takes<PlanMigrationRequest>()
    .answers<PlanMigrationStatus>(),
  'vrd:local-plan': request('localPlan').takes<LocalPlanRequest>().answersByKind<LocalPlanResults>(),

  // Cloud computers and remote control
  'vrd:device': request('device').takes<DeviceRequest | undefined>().answers<DeviceState>(),

  // Tools and components
  'vrd:research-directory': request('researchDirectory').takes<DirectoryRequest>().answers<DirectoryAnswer | null>(),
  'vrd:science': request('science').takes<ScienceAction>().answers<ComponentStatus>(),
  'vrd:office-component': request('officeComponent').takes<ComponentAction>().answers<ComponentStatus>(),
  'vrd:blender': request('blender').takes<BlenderAction>().answers<ComponentStatus>(),
  'vrd:sandbox-query': request('sandboxQuery').takes<SandboxQuery>().answersByKind<SandboxAnswers>(),
  'vrd:sandbox-submit': request('sandboxSubmit').takes<SandboxSubmission>().answers<SandboxJob>(),
  'vrd:sandbox-cancel': request('sandboxCancel').takes<SandboxJobAddress>().answers<void>(),
  'vrd:sandbox-preview': request('sandboxPreview')
    .takes<SandboxJobAddress & { artifactId: string }>()
    .answers<PreviewFile>(),

  // Updates, announcements and diagnostics
  'vrd:report-error': request('reportError').takes<ErrorReport>().answers<ErrorReportReceipt>(),
  'vrd:diagnostic-status': request('diagnosticStatus').answers<DiagnosticsStatus | null>(),
  'vrd:diagnostic-create': request('createDiagnosticReport').answers<ErrorReportReceipt>(),
  'vrd:diagnostic-export': request('exportDiagnostics').answers<true | null>(),
  'vrd:select-update-channel': request('selectUpdateChannel').takes<PublicChannel>().answers<UpdateState>(),
  'vrd:check-updates': request('checkUpdates').answers<UpdateState>(),
  'vrd:notice-state': request('noticeState').answers<NoticeState>(),
  'vrd:notice-refresh': request('refreshNotices').answers<NoticeState>(),
  'vrd:notice-event': request('recordNoticeEvent').takes<AnnouncementReceipt>().answers<null>(),
}

/** Requests whose owner checks the sender itself and answers in its own way. */
export const ungatedRequests = {
  'vrd:browser-task-control': request('browserTaskControl')
    .takes<BrowserTaskControlRequest>()
    .answers<BridgeResult<TaskOverview>>(),
  'vrd:browser-frame': request('browserFrame').takes<unknown>().answers<never>(),
}

/**
 * Each key is a channel, and its `method` is the name under which `DesktopApi` offers the
 * subscription; `null` leaves it out there. The tuple in `carries` is the listener's argument
 * list, so `vrd:browser-open-task` calls for `(taskId, view)` and `[]` for a listener without
 * arguments. The tuple exists only for the compiler: at run time an entry holds just `method`. A
 * channel may also be a request, as `vrd:task-state` is, but the method names must differ, since
 * both end up on one object. `ComposedMethods` replaces the signatures of `onCloseRequested` and
 * `onTaskNavigationPrepare`, whose callbacks return an answer.
 */
export const pushes = {
  // The bridge script keeps this one to itself.
  'vrd:window-fullscreen': push(null).carries<[fullScreen: boolean]>(),

  // Desktop core
  'vrd:desktop-presence': push('onDesktopPresence').carries<[WindowPresence]>(),
  'vrd:desktop-conversation': push('onDesktopConversation').carries<[DesktopNotice]>(),
  'vrd:desktop-notice': push('onDesktopNotice').carries<[DesktopNotice | null]>(),
  'vrd:desktop-navigate': push('onDesktopNavigate').carries<[DesktopSection]>(),
  'vrd:workspace-show': push('onWorkspaceShow').carries<[WorkspaceShowRequest]>(),
  'vrd:confirm-close': push('onCloseRequested').carries<[replyId: number]>(),
  'vrd:app-settings-state': push('onAppSettings').carries<[AppSettingsResult | null]>(),
  'vrd:account-restored': push('onAccountRestored').carries<[]>(),
  'vrd:local-storage-progress': push('onLocalStorageProgress').carries<[LocalStorageProgress]>(),
  'vrd:connection-resume': push('onConnectionResume').carries<[]>(),

  // Account and services
  'vrd:business-changes': push('onBusinessChanges').carries<[BusinessChangesEvent]>(),

  // Agent
  'vrd:skills-changed': push('onSkillsChanged').carries<[]>(),
  'vrd:enterprise-model-changed': push('onEnterpriseModelChanged').carries<[]>(),
  'vrd:task-state': push('onTask').carries<[ConversationState]>(),

  // Sessions and projects
  'vrd:workbench-change': push('onWorkbench').carries<[]>(),

  // Files and previews
  'vrd:browser-preview-state': push('onBrowserPreview').carries<[LocalPreviewState]>(),

  // Research browser
  'vrd:task-navigation-prepare': push('onTaskNavigationPrepare').carries<[{ id: string; taskId: string }]>(),
  'vrd:task-status': push('onTaskStatus').carries<[TaskOverview]>(),
  'vrd:browser-open-task': push('onBrowserOpenTask').carries<[taskId: string, view: 'web' | 'chat']>(),
  'vrd:research-browser-event': push('onResearchBrowser').carries<[ResearchBrowserEvent]>(),

  // Cloud drive and library
  'vrd:file-drag-error': push('onExternalFileDragError').carries<[{ ticket: string; message: string }]>(),
  'vrd:cloud-transfers-changed': push('onCloudTransfersChanged').carries<[]>(),

  // Collaboration
  'vrd:avatars-changed': push('onAvatarsChanged').carries<[AvatarsChangedEvent]>(),

  // Plans
  'vrd:local-plan-changed': push('onLocalPlanChanged').carries<[]>(),

  // Cloud computers and remote control
  'vrd:device-state': push('onDeviceState').carries<[DeviceState]>(),

  // Tools and components
  'vrd:office-component-state': push('onOfficeComponent').carries<[ComponentStatus]>(),
  'vrd:blender-state': push('onBlender').carries<[ComponentStatus]>(),

  // Updates, announcements and diagnostics
  'vrd:update-state': push('onUpdate').carries<[UpdateState]>(),
  'vrd:notice-state': push('onNotice').carries<[NoticeState]>(),
}

/** One-way messages from the window. */
export interface Sends {
  'vrd:close-response': [replyId: number, answer: unknown]
  'vrd:file-drag-start': [ticket: string]
  'vrd:file-drag-release': [ticket: string]
}
