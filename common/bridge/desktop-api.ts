import type { Unsubscribe } from '../../lib/pure/emitter.ts'
import type { gatedRequests, pushes, ungatedRequests } from './contract.ts'
import type { ByKind } from './entries.ts'
import type { BridgeResult } from './result.ts'

type Requests = typeof gatedRequests & typeof ungatedRequests
type Pushes = typeof pushes

export type GatedChannel = keyof typeof gatedRequests
export type RequestChannel = keyof Requests
export type PushChannel = keyof Pushes

export type AskOf<Channel extends RequestChannel> = NonNullable<Requests[Channel]['types']>['ask']
export type DeclaredAnswerOf<Channel extends RequestChannel> = NonNullable<Requests[Channel]['types']>['answer']
export type PushValues<Channel extends PushChannel> = NonNullable<Pushes[Channel]['types']>

/** The result of each kind, for a channel that answers by kind. */
export type AnswersOf<Channel extends RequestChannel> =
  DeclaredAnswerOf<Channel> extends ByKind<infer Answers> ? Answers : unknown
export type KindOf<Channel extends RequestChannel> = keyof AnswersOf<Channel>
export type KindChannel = {
  [Channel in RequestChannel]: [KindOf<Channel>] extends [never] ? never : Channel
}[RequestChannel]

export type AskOfKind<Channel extends RequestChannel, Kind> = AskOf<Channel> & { kind: Kind }

/** Where the channel answers by kind and none is named, it is the result of any of them. */
export type AnswerOf<Channel extends RequestChannel, Kind = KindOf<Channel>> = Channel extends KindChannel
  ? AnswersOf<Channel>[Kind & KindOf<Channel>]
  : DeclaredAnswerOf<Channel>

export type ReplyOf<Channel extends RequestChannel, Kind = KindOf<Channel>> = Promise<
  Channel extends GatedChannel ? BridgeResult<AnswerOf<Channel, Kind>> : AnswerOf<Channel, Kind>
>

type ForwardedRequest<Channel extends RequestChannel> = Channel extends KindChannel
  ? <Kind extends KindOf<Channel>>(payload: AskOfKind<Channel, Kind>) => ReplyOf<Channel, Kind>
  : (...payload: undefined extends AskOf<Channel> ? [AskOf<Channel>?] : [AskOf<Channel>]) => ReplyOf<Channel>

type ForwardedRequests = { [Channel in RequestChannel as Requests[Channel]['method']]: ForwardedRequest<Channel> }

type Subscriptions = {
  [Channel in PushChannel as NonNullable<Pushes[Channel]['method']>]: (
    listener: (...values: PushValues<Channel>) => void,
  ) => Unsubscribe
}

/** The methods that do more than forward. Files are `File` objects: a page never names a local path. */
export interface ComposedMethods {
  workbenchPlanOptions(projectId: string): ReplyOf<'vrd:workbench-plan-options'>
  cloudPreview(nodeId: string): ReplyOf<'vrd:cloud-preview'>
  resolveProjectFileDrop(files: readonly object[], projectId: string): ReplyOf<'vrd:file-drag-drop'>
  cloudUploadDrop(files: readonly object[], parentId: string | null): ReplyOf<'vrd:cloud-drop', 'finish'>
  startExternalFileDrag(ticket: string): void
  releaseExternalFileDrag(ticket: string): void
  onCloseRequested(mayClose: () => boolean | Promise<boolean>): Unsubscribe
  onTaskNavigationPrepare(saveDrafts: (taskId: string) => Promise<unknown>): Unsubscribe
}

/** The frozen object `desktop`: all that the window's pages can ask of the main process. */
export type DesktopApi = Readonly<Omit<ForwardedRequests & Subscriptions, keyof ComposedMethods> & ComposedMethods>
