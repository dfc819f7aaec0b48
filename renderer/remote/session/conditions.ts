import { type AgentTreeStatus, isTurnRunning } from '../../../common/conversation/index.ts'
import { splitFromPx } from '../../composer/index.ts'
import type { CloudSessionTarget, CloudWorkspace } from '../client/index.ts'
import { type CloudDraft, isUploading } from '../drafts/draft-rules.ts'
import type { Echo } from '../sending/echoes.ts'
import { composerAllowances } from '../sending/operation-forms.ts'
import type { CloudSessionSnapshot } from './session-refresh.ts'
import type { CloudTabState } from './tab-states.ts'

/** All that the view's conditions depend on. */
export interface Situation {
  target: CloudSessionTarget
  workspace?: CloudWorkspace
  /** Absent until the session has been read. */
  snapshot?: CloudSessionSnapshot
  /** As the tree of the sub-agents tells it. */
  treeStatus?: AgentTreeStatus
  /** An operation is under way, or one may be that isn't known yet. */
  busy: boolean
  /** That is a message which the service holds, perhaps until the running turn has ended. */
  hasSubmission: boolean
  /** Of this target. */
  echoes: Echo[]
  draft: CloudDraft
  /** That draft is for a session that is still being made. */
  typesAhead: boolean
  /** The text of the queued message that is being edited. */
  editText?: string
  tab: CloudTabState['tab']
  availableWidth: number
  /** The conversation, wherever it stands beside the files. */
  folded: boolean
  /** Another view stands in its place. */
  hidden: boolean
}

export type Conditions = ReturnType<typeof conditionsOf>

const activeStatuses: unknown[] = ['children_running', 'running', 'inProgress', 'starting', 'stopping']

const treeTexts: Partial<Record<string, string>> = {
  children_running: '子任务处理中',
  partial_failed: '部分子任务失败',
  awaiting_summary: '等待主智能体汇总',
}

const workTexts: Partial<Record<string, string>> = { commandExecution: '正在执行…', agentMessage: '正在生成回答…' }

/** What the cloud session's view shows and allows. */
export function conditionsOf(situation: Situation) {
  const { busy, tab, availableWidth, folded, hidden, typesAhead } = situation
  const facts = factsOf(situation)
  const split = tab === 'files' && availableWidth >= splitFromPx
  const canSend = !busy && !typesAhead && isDraftSendable(situation, facts) && takesMessage(situation, facts)
  return {
    ...facts,
    busy,
    typesAhead,
    split,
    canSend,
    mayUpload:
      !busy && !typesAhead && facts.allows.attachments && facts.isReachable && facts.hasSession && !facts.archived,
    conversationVisible: !hidden && (tab === 'messages' || (split && !folded)),
    primary: primaryButtonOf(situation, facts, canSend),
    progressText: progressTextOf(situation, facts),
  }
}

type Facts = ReturnType<typeof factsOf>

function factsOf({ target, workspace, snapshot = {}, treeStatus = snapshot.treeStatus, echoes, draft }: Situation) {
  const own = workspace?.computer.id === target.computerId ? workspace : undefined
  const computer = own?.computer
  const project = own?.projects.find(({ id }) => id === target.projectId)
  const session = own?.sessions.find(({ id, project_id }) => id === target.sessionId && project_id === project?.id)
  const capabilities = computer?.capabilities ?? {}
  const autostart = capabilities.task_autostart_v1 === true
  const isReady = computer?.state === 'ready'
  return {
    computer,
    project,
    session,
    capabilities,
    autostart,
    isReady,
    treeStatus,
    allows: composerAllowances(computer),
    isReachable: autostart || isReady,
    /** A message needn't wait in the composer for the running turn to end. */
    holdsMessages: autostart || capabilities.queue === true,
    hasSession: Boolean(target.projectId && target.sessionId),
    /** By itself or with its project. */
    archived: session?.archived === true || project?.archived === true,
    running: isTurnRunning(snapshot),
    active: activeStatuses.includes(treeStatus ?? snapshot.status),
    waitingForUser: Boolean(snapshot.questions?.length || snapshot.approvals?.length),
    hasPendingEcho: echoes.some(({ phase }) => phase !== 'failed'),
    uploading: draft.files.some(isUploading),
  }
}

function isDraftSendable({ draft: { text, files } }: Situation, { allows }: Facts): boolean {
  if (files.length === 0) return text.trim() !== ''
  return allows.attachments && files.every(({ value, error }) => value && !error)
}

function takesMessage({ snapshot }: Situation, facts: Facts): boolean {
  if (!facts.hasSession || facts.archived || facts.hasPendingEcho) return false
  if (!facts.holdsMessages && (facts.active || facts.waitingForUser)) return false
  return facts.autostart ? facts.session !== undefined : facts.isReady && snapshot !== undefined
}

function primaryButtonOf({ busy, hasSubmission, draft, editText }: Situation, facts: Facts, canSend: boolean) {
  if (editText !== undefined) return { mode: 'saveEdit', enabled: !busy && editText.trim() !== '' } as const
  const isBlank = draft.text.trim() === '' && draft.files.length === 0
  const stops = facts.active && facts.isReady && (isBlank || !facts.holdsMessages)
  if (stops) return { mode: 'stop', enabled: !busy || hasSubmission } as const
  return { mode: facts.active ? 'queue' : 'send', enabled: canSend } as const
}

function progressTextOf({ echoes, snapshot }: Situation, facts: Facts): string {
  // Such an echo has a status line of its own.
  if (echoes.some(({ taskStatus, phase }) => taskStatus && phase !== 'failed')) return ''
  const treeText = treeTexts[facts.treeStatus ?? '']
  if (treeText) return treeText
  if (facts.waitingForUser) return '等待你的答复'
  if (echoes.some(({ phase }) => phase === 'sending')) return '正在发送…'
  if (facts.running && facts.isReady) return workTexts[snapshot?.items?.at(-1)?.type ?? ''] ?? '正在思考…'
  return echoes.some(({ phase }) => phase === 'accepted') ? '消息已接收，等待云端更新…' : ''
}
