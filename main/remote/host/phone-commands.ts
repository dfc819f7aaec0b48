import { isActiveStatus } from '../../../common/conversation/index.ts'
import type { RemoteScope } from '../../../common/remote/index.ts'
import { cutText } from '../../../lib/pure/text/cut-text.ts'
import { uuidOf } from '../../../lib/sha256.ts'
import { isReceiptId, ReceiptOutbox, type RelayRequest } from '../bridge/receipt-outbox.ts'
import type { FolderSession, FolderSessions } from './folder-sessions.ts'
import type { CommandReceipt, PhoneTask, TaskJournal } from './task-journal.ts'

export interface MobileControlCommand {
  command_id: string
  task_id: string
  kind: 'start' | 'stop' | 'continue'
  node_id: string
  workspace: string
  text?: string
  session_id?: string
  sequence?: number
}

/** What the parts of one host share. */
export interface HostParts {
  scope: RemoteScope
  journal: TaskJournal
  sessions: FolderSessions
  request: RelayRequest
  /** Throws once the host has closed. */
  check(): void
}

/** Runs each of the phone's commands at most once. The journal must be loaded. */
export class PhoneCommands {
  readonly receipts: ReceiptOutbox

  constructor(private readonly host: HostParts) {
    this.receipts = new ReceiptOutbox(host.request, '/host/commands')
    for (const [id, receipt] of host.journal.commands) this.receipts.add(id, receipt)
  }

  async execute(command: MobileControlCommand): Promise<void> {
    const id = command.command_id
    if (!isReceiptId(id)) return
    const receipt = this.host.journal.commands.get(id) ?? (await this.executeOnce(command))
    if (receipt.status === 'prepared') return
    this.receipts.add(id, receipt)
    await this.receipts.send(id)
  }

  private async executeOnce(command: MobileControlCommand): Promise<CommandReceipt> {
    const { journal } = this.host
    const id = command.command_id
    journal.commands.set(id, { status: 'prepared' })
    await journal.save().catch(error => {
      // Nothing has happened, so the next delivery may try again.
      journal.commands.delete(id)
      throw error
    })
    const receipt = await this.perform(command).then(accepted, uncertain)
    journal.commands.set(id, receipt)
    await journal.save()
    return receipt
  }

  /** Returns the id of the task's session. */
  private async perform(command: MobileControlCommand): Promise<string> {
    const { scope, check } = this.host
    check()
    if (command.node_id !== scope.node_id || command.workspace !== scope.workspace) {
      throw new Error('MOBILE_CONTROL_TARGET_MISMATCH')
    }
    if (command.kind === 'start') return this.start(command)
    if (command.kind === 'stop' || command.kind === 'continue') return this.steer(command)
    throw new Error('不支持的控制指令')
  }

  private async start({ command_id, task_id, text = '' }: MobileControlCommand): Promise<string> {
    const { journal, sessions, check } = this.host
    const task: PhoneTask = { key: uuidOf(command_id), sequence: 0 }
    journal.tasks.set(task_id, task)
    await journal.save()
    check()
    task.sessionId = await sessions.start(task.key, text)
    return task.sessionId
  }

  private async steer({ kind, task_id, session_id, sequence, text }: MobileControlCommand): Promise<string> {
    const { journal, sessions, check } = this.host
    const task = journal.noteTask(task_id, session_id, sequence)
    if (!task) throw new Error('该任务不属于此 VRD 实例')
    const session = await findTaskSession(this.host, task)
    if (!session) throw new Error('VRD 会话尚未准备完成')
    check()
    const { sessionId, state } = session
    if (kind === 'stop') await sessions.stop(sessionId)
    else if (!state || isActiveStatus(state.status)) throw new Error('请等待当前轮次结束')
    else await sessions.continue(sessionId, text)
    return sessionId
  }
}

/** The task follows its draft to the thread that it has become. */
export async function findTaskSession(host: HostParts, task: PhoneTask): Promise<FolderSession | undefined> {
  const session = await host.sessions.find(task.sessionId, task.key)
  if (session && session.sessionId !== task.sessionId) {
    task.sessionId = session.sessionId
    await host.journal.save()
  }
  return session
}

const accepted = (session_id: string): CommandReceipt => ({ status: 'accepted', session_id })

function uncertain(error: unknown): CommandReceipt {
  const message = (error instanceof Error && cutText(error.message, 500)) || '执行结果未确认，请查看 VRD'
  return { status: 'uncertain', message }
}
