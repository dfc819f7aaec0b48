/*
 * Builds share sources from the agent's conversations and holds the built ones in memory until a
 * draft is confirmed. `source` reads a view, builds from it and stores the result under the
 * sign-in and the source id. `freeze` looks that entry up with the same key and makes the snapshot
 * without reading the conversation again, while `freezeAnew` repeats the reading and building.
 * Both build steps run inside `call.guard`.
 */
import * as v from 'valibot'
import { DesktopError } from '../../../../common/errors/index.ts'
import type { AnswerSelection, ShareDraft, ShareSource } from '../../../../common/sharing/index.ts'
import { keepNewest } from '../../../../lib/pure/ring.ts'
import type { AgentPayload } from '../../outbox/payloads.ts'
import type { ShareCall } from '../../share-call.ts'
import type { CloudSession } from '../cloud-answer-source.ts'
import type { SessionView } from '../session-view.ts'
import { buildAgentRecordSnapshot } from './agent-snapshot.ts'
import { buildAgentShareSource, type InspectImage } from './conversation-source.ts'

export interface AgentSourcesDependencies {
  view(answer?: AnswerSelection, cloud?: CloudSession): Promise<SessionView>
  inspect: InspectImage
}

const maxKept = 4
const answerSchema = v.optional(v.object({ turnId: v.string(), itemIds: v.array(v.string()) }))

const changed = (message: string) => new DesktopError('SHARE_SOURCE_CHANGED', message)
const noStoredImage: InspectImage = () => Promise.reject(new Error('IMAGE_UNAVAILABLE'))

/** Conversations and single answers of the agent. The latest ones are kept, to be frozen as the dialog showed them. */
export class AgentSources {
  private readonly kept = new Map<string, ShareSource>()

  constructor(private readonly dependencies: AgentSourcesDependencies) {}

  async source(request: Record<string, unknown>, call: ShareCall): Promise<{ source: ShareSource }> {
    const { sessionId, cloudComputerId: computerId } = request
    const answer = v.safeParse(answerSchema, request.answer)
    // A request without an answer passes the schema, and `undefined` then stands for the whole
    // conversation. Only a malformed answer is refused here.
    if (!answer.success) throw changed('回答内容已变化，请重新打开分享。')
    const cloud = computerId ? { computerId, sessionId, revision: call.revision } : undefined
    const built = await this.build(sessionId, call, answer.output, cloud)
    // The prefix keeps a cloud conversation apart from a local one with the same id, and
    // `freezeAnew` recognises cloud sources by it. Computer `abc` and session `draft:1` give
    // `cloud:abc:draft:1`.
    const source = cloud ? { ...built, id: `cloud:${computerId}:${built.id}` } : built
    keepNewest(this.kept, keyOf(source.id, call), source, maxKept)
    return { source }
  }

  freeze(draft: ShareDraft, call: ShareCall): AgentPayload {
    const source = this.kept.get(keyOf(draft.source.id, call))
    if (!source) throw changed('分享来源已变化，请重新打开分享窗口。')
    return buildAgentRecordSnapshot(source, draft)
  }

  /** For a draft that wasn't frozen when it was confirmed: the conversation must still be the same. */
  async freezeAnew(draft: ShareDraft, call: ShareCall): Promise<AgentPayload> {
    const { id } = draft.source
    // The rebuild below passes no cloud session, so it could not read a cloud conversation again.
    if (id.startsWith('cloud:')) throw changed('请重新打开这条云端回答的分享窗口。')
    // The answer selection is taken from the kept source, so that a draft of one answer is rebuilt
    // as that answer.
    const source = await this.build(id, call, this.kept.get(keyOf(id, call))?.answerSelection)
    return buildAgentRecordSnapshot(source, draft)
  }

  private async build(sessionId: unknown, call: ShareCall, answer?: AnswerSelection, cloud?: CloudSession) {
    const view = await call.guard(() => this.dependencies.view(answer, cloud))
    // Cloud pictures have to arrive with the view. For any other, the rejection counts as a lost
    // picture in `loadImages`.
    const inspect = cloud ? noStoredImage : this.dependencies.inspect
    return call.guard(() => buildAgentShareSource(view, sessionId, inspect, answer))
  }
}

const keyOf = (id: string, call: ShareCall) => `${call.signIn}:${id}`
