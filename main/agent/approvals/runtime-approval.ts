/*
 * Translates between requests of the runtime and the approvals that the user sees, and holds no
 * state. `describeApproval()` makes an approval from a request and its display item;
 * `resultOfDecision()` later takes that approval with the user's input and makes the result.
 */
import {
  type ApprovalInput,
  type ApprovalRequest,
  type DisplayItem,
  fileChangeText,
} from '../../../common/conversation/index.ts'
import { invalidInput } from '../../../common/errors/index.ts'
import type { ApprovalDecision, ServerRequest } from '../../../common/runtime/index.ts'
import { fieldsOf, isTextBetween } from '../../../lib/pure/records.ts'
import { cutText } from '../../../lib/pure/text/cut-text.ts'

const maxTextLength = 200_000
const maxAnswerLength = 20_000
const allDecisions: ApprovalDecision[] = ['accept', 'decline', 'cancel']
/**
 * The keys also decide which methods `isRuntimeApproval()` lets through.
 */
const titles = {
  'item/commandExecution/requestApproval': '命令执行审批',
  'item/fileChange/requestApproval': '文件修改审批',
  'item/tool/requestUserInput': 'Virelo 需要你的答复',
}

type RuntimeApprovalRequest = ServerRequest<keyof typeof titles>

export function isRuntimeApproval(request: ServerRequest): request is RuntimeApprovalRequest {
  return Object.hasOwn(titles, request.method)
}

/** `item` is the command or file change that waits for the decision. */
export function describeApproval(request: RuntimeApprovalRequest, item: DisplayItem | undefined): ApprovalRequest {
  const params = fieldsOf(request.params)
  const reason = clip(params.reason)
  const command = clip(params.command)
  const cwd = clip(params.cwd)
  const fileChange = item?.fileChange && fileChangeText(item.fileChange)
  // A command or diff goes into `content` and leaves `detail` empty. Otherwise the item's own
  // detail is used, or else the reason and folder on separate lines.
  const subject =
    command || fileChange
      ? { content: { reason, command, cwd, fileChange }, detail: '' }
      : { detail: item?.detail || [reason, cwd].filter(Boolean).join('\n') }
  const approval = { id: request.id, method: request.method, title: titles[request.method], ...subject }
  if (request.method === 'item/tool/requestUserInput') {
    return { ...approval, decisions: ['answer'], questions: request.params.questions }
  }
  // `['accept', 'always']` leaves only 'accept'. Without a list all three decisions are offered,
  // while an empty list offers none.
  const offered = request.params.availableDecisions
  return {
    ...approval,
    decisions: Array.isArray(offered) ? offered.filter(name => allDecisions.includes(name)) : [...allDecisions],
  }
}

/** The result that the runtime is sent. */
export function resultOfDecision({ questions = [] }: ApprovalRequest, { decision, answers }: ApprovalInput): object {
  if (decision !== 'answer') return { decision }
  const entries = questions.map(({ id }) => {
    const answer = answers?.[id]
    // One missing or blank answer fails the whole set, so no partial result is sent. Trimming
    // serves only the check; the answer goes out as typed.
    if (!isTextBetween(answer, 1, maxAnswerLength) || !answer.trim()) throw invalidInput('请回答全部问题。')
    return [id, { answers: [answer] }]
  })
  return { answers: Object.fromEntries(entries) }
}

/**
 * Empty text becomes `undefined` too, so callers needn't tell it from a missing field.
 */
function clip(text: unknown): string | undefined {
  return typeof text === 'string' && text ? cutText(text, maxTextLength) : undefined
}
