import type { Unsubscribe } from '../../lib/pure/emitter.ts'
import type { gatedRequests, pushes, ungatedRequests } from './contract.ts'
import type { BridgeResult } from './result.ts'

type Requests = typeof gatedRequests & typeof ungatedRequests
type Pushes = typeof pushes

export type GatedChannel = keyof typeof gatedRequests
export type RequestChannel = keyof Requests
export type PushChannel = keyof Pushes

export type AskOf<Channel extends RequestChannel> = NonNullable<Requests[Channel]['types']>['ask']
export type AnswerOf<Channel extends RequestChannel> = NonNullable<Requests[Channel]['types']>['answer']
export type PushValues<Channel extends PushChannel> = NonNullable<Pushes[Channel]['types']>

export type ReplyOf<Channel extends RequestChannel> = Promise<
  Channel extends GatedChannel ? BridgeResult<AnswerOf<Channel>> : AnswerOf<Channel>
>

type ForwardedRequests = {
  [Channel in RequestChannel as Requests[Channel]['method']]: (
    ...payload: undefined extends AskOf<Channel> ? [AskOf<Channel>?] : [AskOf<Channel>]
  ) => ReplyOf<Channel>
}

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
  cloudUploadDrop(files: readonly object[], parentId: string | null): ReplyOf<'vrd:cloud-drop'>
  startExternalFileDrag(ticket: string): void
  releaseExternalFileDrag(ticket: string): void
  onCloseRequested(mayClose: () => boolean | Promise<boolean>): Unsubscribe
  onTaskNavigationPrepare(saveDrafts: (taskId: string) => Promise<unknown>): Unsubscribe
}

/** The frozen object `desktop`: all that the window's pages can ask of the main process. */
export type DesktopApi = Readonly<Omit<ForwardedRequests & Subscriptions, keyof ComposedMethods> & ComposedMethods>
