/*
 * Connects the window's task channels to the one connection that belongs to no session. Most
 * handlers pass their input straight on, and the connection does the work. Payloads that must be
 * objects are first checked to be such. Opening a workspace is the exception: it has a dialog of
 * its own and must hold for one account from beginning to end.
 */
import type { ApprovalInput, TurnInput } from '../../../common/conversation/index.ts'
import { invalidInput, standardMessages } from '../../../common/errors/index.ts'
import { Fence } from '../../../common/fence.ts'
import type { AttachmentInput } from '../../../common/files/index.ts'
import { isRecord } from '../../../lib/pure/records.ts'
import type { AccountClient, QaWorkspaceGuard } from '../../account/index.ts'
import type { DesktopCore } from '../../core/index.ts'
import type { AgentConnection } from '../connection/agent-connection.ts'

/**
 * The guard is optional; without it the folder dialog gets no default path.
 */
interface ChannelDependencies extends Pick<DesktopCore, 'registerHandler' | 'shell'> {
  account: AccountClient
  singleTaskConnection: AgentConnection
  qaWorkspaceGuard?: QaWorkspaceGuard
}

export function registerTaskChannels(dependencies: ChannelDependencies): void {
  const { registerHandler, shell, account, singleTaskConnection: connection } = dependencies

  registerHandler('vrd:task-state', () => connection.snapshot())
  // A bare string is short for a message without attachments: 'hi' becomes a text of 'hi' with an
  // empty list.
  registerHandler('vrd:task-start', input =>
    connection.start(typeof input === 'string' ? { text: input, attachments: [] } : recordOf<TurnInput>(input)),
  )
  registerHandler('vrd:task-stop', () => connection.stop())
  registerHandler('vrd:task-new', () => connection.newThread())
  registerHandler('vrd:task-history', () => connection.history())
  registerHandler('vrd:task-resume', threadId => connection.resume(threadId))
  registerHandler('vrd:task-approve', input => connection.approve(recordOf<ApprovalInput>(input)))
  registerHandler('vrd:model-status', () => connection.modelStatus())

  registerHandler('vrd:add-attachment', input => connection.addAttachment(recordOf<AttachmentInput>(input)))
  registerHandler('vrd:remove-attachment', id => connection.removeAttachment(String(id)))
  registerHandler('vrd:workspace-files', path => connection.files(path))
  registerHandler('vrd:read-local-file', path => connection.readFile(path))
  registerHandler('vrd:recent-workspaces', () => connection.recentWorkspaces())
  registerHandler('vrd:select-recent-workspace', path => connection.selectRecentWorkspace(path))
  registerHandler('vrd:open-workspace', async () => {
    await account.requireLocalSession()
    // Made before the two waits below, so that the revision it remembers is that of the account
    // that asked. A dialog can stay open for long, and the folder chosen in it mustn't go to
    // another account.
    const sameAccount = new Fence(() => [account.state().revision])
    const defaultPath = await dependencies.qaWorkspaceGuard?.root()
    const [path] = await sameAccount.after(
      shell.dialogs.showOpenDialog({ kind: 'folder', title: '选择本地工作区', defaultPath }),
    )
    // A cancelled dialog yields no path. The caller gets null then, and the workspace stays as it
    // was.
    return path === undefined ? null : connection.selectWorkspace(path)
  })
}

/** The connection checks the fields, each in its own words. */
function recordOf<Input>(payload: unknown): Input {
  // Refuses anything that isn't an object. The cast below checks nothing, so `Input` is a claim
  // about the fields until the connection has looked at them.
  if (!isRecord(payload)) throw invalidInput(standardMessages.INVALID_INPUT)
  return payload as Input
}
