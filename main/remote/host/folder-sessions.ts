import { realpath } from 'node:fs/promises'
import { basename } from 'node:path'
import {
  type ConversationState,
  isFinalStatus,
  isOccupied,
  sessionStateFromSnapshot,
} from '../../../common/conversation/index.ts'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { isProjectArchived } from '../../../common/projects/index.ts'
import type { RuntimeThread } from '../../../common/runtime/index.ts'
import { isInside } from '../../../lib/files/walk-inside.ts'
import { isTextBetween } from '../../../lib/pure/records.ts'
import { cutText } from '../../../lib/pure/text/cut-text.ts'
import { lastVisibleUserText } from '../../agent/index.ts'
import {
  applyQueueOperation,
  composerAction,
  composerOf,
  currentSessionId,
  findThread,
  homeCommands,
  isHiddenThread,
  listThreads,
  type SessionContext,
  type SessionManager,
} from '../../sessions/index.ts'
import { hasUnsentWork } from '../operations/send-message.ts'
import { maxTitleLength, sessionStatus } from '../reads/catalog.ts'
import { readThreadPage } from '../reads/thread-page.ts'
import { findRealPath, type IsLive } from '../workspace/remote-access.ts'

export interface FolderSession {
  sessionId: string
  /** None for a session that isn't open, on a host without a folder. */
  state: ConversationState | null
}

interface FolderSessionsDependencies {
  sessionManager: SessionManager
  /** A real path. Empty when all projects were opened and no folder ever was. */
  folder: string
  isLive: IsLive
}

const maxTextLength = 50_000
const maxDerivedTitleLength = 120

/** The sessions that work inside one folder, as the phone's commands reach them. */
export class FolderSessions {
  private readonly context: SessionContext

  constructor(private readonly dependencies: FolderSessionsDependencies) {
    this.context = dependencies.sessionManager.context
  }

  async listPage(cursor: string | null) {
    const { context } = this
    const { folder } = this.dependencies
    await context.ready()
    const fence = context.fence('ACCOUNT_CHANGED', '账号已变更。')
    const page = await listThreads(context, { cursor, archived: false, sortKey: 'updated_at' })
    const threads: RuntimeThread[] = []
    for (const thread of page.data) {
      if (!isHiddenThread(context.data, thread) && (await this.opens(thread))) threads.push(thread)
    }
    const items = (await fence.after(context.activity.rows(threads))).map(thread => ({
      session_id: thread.id,
      project_id: thread.projectId ?? null,
      project_name: context.findProject(thread.projectId)?.name ?? basename(folder),
      title: this.titleOf(thread),
      status: sessionStatus(context, thread),
      updated_at: thread.updatedAt,
    }))
    return { items, nextCursor: page.nextCursor ?? null }
  }

  /** A submission's key finds its session also when the receipt was lost. Returns nothing for one that isn't open to the phone. */
  async find(givenId: string | undefined, key = ''): Promise<FolderSession | undefined> {
    const { context } = this
    if (!context.owner || !context.isSignedIn(context.owner)) return undefined
    const named = context.data.homeSubmissions?.[key]?.sessionId ?? givenId
    if (!named) return undefined
    const sessionId = currentSessionId(context.data, named)
    const connection = context.runtimes.get(sessionId)
    if (!this.dependencies.folder) return { sessionId, state: connection?.state ?? null }

    const fence = context.fence()
    const cwd = connection?.state.workspace?.path
    if (!cwd) {
      const state = await fence.after(this.readState(sessionId))
      return state && { sessionId, state }
    }
    const archived = context.data.locals.some(row => row.id === sessionId && row.archived)
    const isOpen = await fence.after(this.opens({ cwd, archived, projectId: connection.projectId }))
    return isOpen ? { sessionId, state: connection.state } : undefined
  }

  /** In a new session, once for each key. Returns the session's id. */
  async start(key: string, text: string): Promise<string> {
    const { sessionManager, folder } = this.dependencies
    const { homeSubmission } = await sessionManager.action({
      kind: 'homeSubmit',
      revision: this.context.dependencies.accountRevision(),
      key,
      projectId: null,
      path: folder,
      text,
      permission: 'workspace',
      files: [],
    })
    if (homeSubmission?.status === 'accepted') return homeSubmission.sessionId
    throw new Error(homeSubmission?.message || 'VRD 未确认任务提交，请在桌面端核对')
  }

  async stop(sessionId: string): Promise<void> {
    await this.dependencies.sessionManager.action({ kind: 'stop', sessionId })
  }

  /** Shows the session in the window, and sends the text there. */
  continue(sessionId: string, text: unknown): Promise<void> {
    const { context } = this
    const revision = context.dependencies.accountRevision()
    return context.queue.run(async () => {
      if (!isTextBetween(text, 1, maxTextLength) || !text.trim()) throw invalidInput('请输入有效任务内容。')
      await this.checkMayContinue(sessionId, revision)
      await homeCommands.homeOpen(context, { kind: 'homeOpen', id: sessionId, revision })
      try {
        await this.checkMayContinue(sessionId, revision)
        await this.send(sessionId, text)
        await context.checkHomeRevision(revision)
      } finally {
        context.events.emit('change')
      }
    })
  }

  private async send(sessionId: string, text: string): Promise<void> {
    const { context } = this
    const queue = composerOf(context.data, sessionId)
    // Its own draft, so that a send that is refused leaves none of the phone's text in the window's.
    const draft = { text, attachments: [] }
    const target = { queue, draft, now: context.clock.now(), newId: context.newId }
    applyQueueOperation(target, { type: 'permission', value: 'workspace' })
    queue.revision++
    await composerAction(context, { sessionId, draft, operation: { type: 'sendNow' } })
    if (queue.items.length > 0) throw new DesktopError('SEND_UNCONFIRMED', '任务提交尚未确认，请在电脑上核对。')
  }

  private async checkMayContinue(sessionId: string, revision: number): Promise<void> {
    const { context } = this
    await context.checkHomeRevision(revision)
    const state = (await this.find(sessionId))?.state
    if (!this.dependencies.isLive()) throw new DesktopError('SESSION_CHANGED', '远程访问已关闭或账号已变更。')
    if (!state) throw new DesktopError('INVALID_THREAD', '此任务不在已授权工作区内。')
    if (isOccupied(state)) {
      throw new DesktopError('SESSION_BUSY', '请等待当前轮次结束或在电脑上处理待办。')
    }
    const draft = context.data.drafts[sessionId]
    if (draft?.text || draft?.attachments.length || hasUnsentWork(context, sessionId)) {
      throw new DesktopError('DRAFT_CHANGED', '电脑上的草稿或待发送消息已保留，请先在电脑上处理。')
    }
  }

  private async readState(id: string): Promise<ConversationState | undefined> {
    const { context } = this
    const thread = await findThread(context, id)
    if (!thread || !(await this.opens(thread))) return undefined
    const opened = context.runtimes.get(id)
    if (opened) return opened.state

    const { items, newestTurn } = await readThreadPage(context, id, { itemLimit: 100, turnLimit: 1 })
    const ended = isFinalStatus(newestTurn?.status) ? newestTurn.status : 'idle'
    const status = thread.status.type === 'active' ? 'running' : ended
    const turn_id = status === 'running' ? newestTurn?.id : null
    const path = await realpath(thread.cwd)
    const state = sessionStateFromSnapshot({ session_id: id, status, turn_id, items })
    return { ...state, workspace: { path, name: basename(path), entries: [] } }
  }

  private async opens(session: Pick<RuntimeThread, 'cwd' | 'archived' | 'projectId'> & Partial<RuntimeThread>) {
    const project = this.context.findProject(session.projectId)
    if (session.parentThreadId || session.archived || (project && isProjectArchived(project))) return false
    const real = session.cwd && (await findRealPath(session.cwd))
    return Boolean(real && isInside(this.dependencies.folder, real))
  }

  private titleOf({ id, name, preview }: RuntimeThread): string {
    const written = lastVisibleUserText(this.context.data.userMessages[id]) || preview || ''
    return cutText(name || cutText(written, maxDerivedTitleLength) || '未命名任务', maxTitleLength)
  }
}
