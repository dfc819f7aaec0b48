/*
 * Answers the window's requests about feedback on an agent's answer. The window first asks for a
 * source, which is built from the session and kept here under its key; states, reactions and
 * reports then name that key, while an operation is looked up by its own id. Every request passes
 * through `action`, which ties it to the current account and revision, and those that go to the
 * server share `send`, which checks the reply and turns failures into coded errors.
 */
import * as v from 'valibot'
import type { BusinessRequest } from '../../../common/account/index.ts'
import type { DeclaredAnswerOf } from '../../../common/bridge/index.ts'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { Fence } from '../../../common/fence.ts'
import type { AnswerFeedbackAnswers, AnswerSource } from '../../../common/sharing/index.ts'
import { fieldsOf, matches } from '../../../lib/pure/records.ts'
import { keepNewest } from '../../../lib/pure/ring.ts'
import { type AccountClient, type AccountServices, parseJsonBytes } from '../../account/index.ts'
import { answerByKind } from '../../core/index.ts'
import type { CloudSession } from '../sources/cloud-answer-source.ts'
import type { SessionView } from '../sources/session-view.ts'
import { answerUnavailable, buildAnswerSource } from './answer-source.ts'

interface AnswerFeedbackDependencies {
  account: Pick<AccountClient, 'accountKey' | 'findAccountKey' | 'state'>
  businessRequests: Pick<AccountServices['businessRequests'], 'answerFeedbackRequest'>
  view(cloud?: CloudSession): Promise<SessionView>
  readDeviceId(): Promise<string>
  version: string
}

type Request = Record<string, unknown>

/**
 * The number of opened answers kept for one account; past it, an answer may have to be opened
 * again.
 */
const maxSources = 64
const changedText = '账号已切换，请重新操作。'
const unconfirmedText = '操作结果尚未确认，请重试确认。'

/**
 * Codes that have a sentence of their own. Another code from the server is passed on with the
 * general sentence.
 */
const answerFeedbackErrorTexts = new Map([
  ['ANSWER_FEEDBACK_DISABLED', '当前服务尚未开放回答反馈。'],
  ['REACTION_REVISION_CONFLICT', '这条回答的评价已更新，请重试。'],
  ['ATTACHMENT_UNAVAILABLE', '反馈图片已失效，请移除后重新添加。'],
  ['OPERATION_PAYLOAD_CONFLICT', '提交内容已变化，请先确认上次提交结果。'],
])

/**
 * Extra fields such as the kind and revision are allowed, since the whole request is checked.
 */
const sourceRequest = v.object({
  sessionId: v.string(),
  turnId: v.string(),
  itemIds: v.pipe(v.array(v.string()), v.maxLength(64)),
  cloudComputerId: v.optional(v.unknown()),
})

const stateSchema = v.object({
  state: v.picklist(['dislike', 'none']),
  revision: v.number(),
  request_id: v.nullish(v.string()),
})
/**
 * One answer is asked about, so a first item is required; an empty list fails, and further items
 * do no harm.
 */
const statesSchema = v.object({ items: v.looseTuple([stateSchema]) })
// Only what is read of it: a surprise in any other field would make a failure of a report that was taken.
const receiptSchema = v.object({ ticket_no: v.nullish(v.string()) })

/** Serves `vrd:answer-feedback`. It repeats nothing by itself: the window keeps each operation's id, and asks. */
export class AnswerFeedbackService {
  /**
   * Filled by `source` and read by the calls that name a key. It lives in memory alone, so a new
   * process starts without it.
   */
  private readonly sources = new Map<string, AnswerSource>()
  private accountKey: string | undefined

  constructor(private readonly dependencies: AnswerFeedbackDependencies) {}

  async action(request: unknown): Promise<DeclaredAnswerOf<'vrd:answer-feedback'>> {
    const { account } = this.dependencies
    // Refuses a request made under an earlier sign-in before it can touch the kept sources.
    if (fieldsOf(request).revision !== account.state().revision) throw new DesktopError('SESSION_CHANGED', changedText)
    // Answers opened under one account must not be reported under another. On the first call the
    // key is still undefined, and an empty map is cleared.
    if (this.accountKey !== account.accountKey()) this.sources.clear()
    this.accountKey = account.accountKey()
    // Account and revision are both watched, so a switch during a wait ends the request with
    // SESSION_CHANGED.
    const fence = new Fence(() => [account.findAccountKey(), account.state().revision], 'SESSION_CHANGED', changedText)
    return answerByKind<AnswerFeedbackAnswers>(
      request,
      {
        source: fields => this.source(fields, fence),
        state: fields => this.state(fields, fence),
        reaction: fields => this.react(fields, fence),
        submit: fields => this.submit(fields, fence),
        operation: fields => this.operation(fields, fence),
      },
      () => invalidInput('未知反馈操作。'),
    )
  }

  private async source(request: Request, fence: Fence): Promise<{ source: AnswerSource }> {
    const { account, view, readDeviceId } = this.dependencies
    if (!v.is(sourceRequest, request)) throw invalidInput('回答标识无效。')
    const { sessionId, turnId, itemIds, cloudComputerId: computerId } = request
    // Without a computer id the session is a local one, and `view` is called with undefined.
    const cloud = computerId ? { computerId, sessionId, revision: account.state().revision } : undefined
    const session = await fence.after(view(cloud))
    // A cloud answer is identified by its computer, so the id of this device is read just for
    // local sessions.
    const deviceId = cloud ? `cloud-${computerId}` : await fence.after(readDeviceId())
    const source = buildAnswerSource(session, sessionId, { turnId, itemIds }, deviceId)
    // Stored after both waits have passed the fence, so a source fetched across a switch of
    // account isn't kept.
    keepNewest(this.sources, source.key, source, maxSources)
    return { source }
  }

  private async state(request: Request, fence: Fence) {
    // The answer's identity is enough for the query; its snapshot stays here.
    const body = { answers: [this.keptSource(request).answer] }
    const { items } = await this.send({ method: 'POST', path: 'states/query', body }, statesSchema, fence)
    return { state: items[0] }
  }

  private async react(request: Request, fence: Fence) {
    const { answer } = this.keptSource(request)
    // The revision that the user saw goes along, and the server refuses the change if the reaction
    // has moved on since.
    const { operationId: operation_id, state, expectedRevision: expected_revision } = request
    const body = { operation_id, answer, state, expected_revision }
    return { receipt: await this.send({ method: 'PUT', path: 'reaction', body }, receiptSchema, fence) }
  }

  private async submit(request: Request, fence: Fence) {
    const { answer, snapshot } = this.keptSource(request)
    // The snapshot holds the conversation's text, so it is sent just when `includeSnapshot` is
    // exactly true; a missing or other value sends null.
    const body = {
      operation_id: request.operationId,
      answer,
      description: request.description,
      category: request.category,
      attachment_ids: request.attachmentIds,
      snapshot: request.includeSnapshot === true ? snapshot : null,
      client_version: this.dependencies.version,
    }
    return { receipt: await this.send({ method: 'POST', path: 'submissions', body }, receiptSchema, fence) }
  }

  private async operation({ operationId }: Request, fence: Fence) {
    // The id becomes part of the path, so it is held to 1 to 160 letters, digits, underscores,
    // dots, colons and hyphens. One with a slash or a question mark is refused.
    if (!matches(operationId, /^[\w.:-]{1,160}$/)) throw invalidInput('操作标识无效。')
    const request = { method: 'GET', path: `operations/${operationId}`, timeoutMs: 20_000 } as const
    return { receipt: await this.send(request, receiptSchema, fence) }
  }

  /**
   * A missing key is looked up as the text "undefined" and ends in the same error as an unknown
   * one.
   */
  private keptSource({ sourceKey }: Request): AnswerSource {
    const source = this.sources.get(String(sourceKey))
    if (!source) throw answerUnavailable('请重新打开这条回答的操作栏。')
    return source
  }

  /**
   * Returns just the fields that the schema names. Nothing is sent twice here, so after a failure
   * the caller decides whether to repeat or to look the operation up.
   */
  private async send<Answer>(
    request: BusinessRequest,
    schema: v.GenericSchema<unknown, Answer>,
    fence: Fence,
  ): Promise<Answer> {
    const { account, businessRequests } = this.dependencies
    const addressed = { ...request, path: `/v1/answer-feedback/${request.path}`, revision: account.state().revision }
    // The fence comes before the reply is read, so an answer that arrives after a switch is
    // dropped, even a good one.
    const { status, bytes } = await fence.after(businessRequests.answerFeedbackRequest(addressed))
    const body = parseJsonBytes(bytes)
    const answer = v.safeParse(schema, body)
    if (status < 400 && answer.success) return answer.output
    // With a status below 400 the lookup gets false and finds no code. A 200 with an HTML page
    // therefore ends as FEEDBACK_UNCONFIRMED, as does an error reply without a text code.
    const { code } = fieldsOf(status >= 400 && fieldsOf(body).detail)
    if (typeof code !== 'string') throw new DesktopError('FEEDBACK_UNCONFIRMED', unconfirmedText)
    // The server's code is kept even when it has no sentence here, so the window can still tell
    // the cases apart.
    throw new DesktopError(code, answerFeedbackErrorTexts.get(code) ?? unconfirmedText)
  }
}
