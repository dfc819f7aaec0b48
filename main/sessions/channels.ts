/*
 * Connects the workbench's request channels to the session manager. Most handlers pass the request
 * straight on; the main one also checks folders, packs large views for their reader and announces
 * each success. That announcement goes through the returned emitter, so other parts can follow
 * what was asked without handling the channel themselves.
 */
import type { DeclaredAnswerOf } from '../../common/bridge/index.ts'
import { DesktopError, standardError } from '../../common/errors/index.ts'
import { ViewSender, type WorkbenchRequest } from '../../common/workbench/index.ts'
import { Emitter } from '../../lib/pure/emitter.ts'
import { fieldsOf } from '../../lib/pure/records.ts'
import type { AccountClient } from '../account/index.ts'
import type { RegisterHandler } from '../core/index.ts'
import type { ConvertOffice, SequencePreviewHost } from '../files/index.ts'
import type { SessionManager } from './session-manager.ts'

interface ChannelDependencies {
  registerHandler: RegisterHandler
  sessionManager: SessionManager
  sequencePreviews: SequencePreviewHost
  convertOfficeForAccount: ConvertOffice
  account: Pick<AccountClient, 'findAccountKey'>
  chosenProjectFolders: ReadonlySet<unknown>
}

export function registerSessionChannels(dependencies: ChannelDependencies) {
  const { registerHandler, sessionManager: manager, sequencePreviews, account, chosenProjectFolders } = dependencies
  // One sender serves all calls, since packing a view depends on which reader it goes to.
  const views = new ViewSender()
  /** What the user has asked of the workbench with success, and under which account. */
  const workbenchRequests = new Emitter<{ done: [request: Record<string, unknown>, accountKey: string] }>()

  registerHandler('vrd:workbench', async payload => {
    // The reader's id is only for packing the answer, so neither the manager nor the listeners get
    // it.
    const { readerId, ...request } = fieldsOf(payload)
    // Creating a project is checked even if no path is given, whereas a home submission without a
    // path names no folder and passes.
    const namesFolder = request.kind === 'projectCreate' || (request.kind === 'homeSubmit' && request.path)
    if (namesFolder && !chosenProjectFolders.has(request.path)) {
      throw new DesktopError('INVALID_PATH', '请通过目录选择器选择本地目录。')
    }
    // The account is read before the wait, so a switch during the action doesn't credit the
    // request to the next account.
    const accountKey = account.findAccountKey()
    // The manager has its own table of kinds, and the bridge makes each kind's result whole again.
    const result = await manager.action(request as WorkbenchRequest)
    // A failed action has thrown by now, and a request made without an account isn't announced.
    if (accountKey) workbenchRequests.emit('done', request, accountKey)
    // A `HomeView` and the other small results go whole.
    const answer = 'hasMoreHistory' in result ? views.pack(result, readerId) : result
    return answer as DeclaredAnswerOf<'vrd:workbench'>
  })
  registerHandler('vrd:workbench-plan-options', request => manager.planOptions(fieldsOf(request).projectId))
  registerHandler('vrd:workbench-view-state', request => manager.viewState(request))
  registerHandler('vrd:file-tree-view', request => manager.fileTreeView(request))
  registerHandler('vrd:apps-layout', request => manager.appsLayout(request))
  registerHandler('vrd:conversation-search', request => manager.searchConversation(request))
  registerHandler('vrd:inspect-image', request => manager.inspectImage(request))
  registerHandler('vrd:preview-attachment', request =>
    manager.previewAttachment(request, {
      previewSequence: sequencePreviews.grant,
      convertOffice: dependencies.convertOfficeForAccount,
    }),
  )
  registerHandler('vrd:agent-attention', () => {
    // Without an account this is an error, so that the caller can tell it from an account with
    // nothing to report.
    if (!account.findAccountKey()) throw standardError('LOGIN_REQUIRED')
    return manager.agentAttention()
  })
  // The window gets null, whatever the heartbeat resolves to.
  registerHandler('vrd:hitl-heartbeat', () => manager.heartbeatHitl().then(() => null))
  return { workbenchRequests }
}
