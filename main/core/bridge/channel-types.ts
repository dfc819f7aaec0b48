import type { DeclaredAnswerOf, GatedChannel, PushChannel, PushValues } from '../../../common/bridge/index.ts'

/** A page can send anything, so the handler must check its payload. Where there are kinds, it ends in `answerByKind`. */
export type Handler<Channel extends GatedChannel> = (
  payload: unknown,
  pageId: number,
) => DeclaredAnswerOf<Channel> | Promise<DeclaredAnswerOf<Channel>>

export type RegisterHandler = <Channel extends GatedChannel>(channel: Channel, handler: Handler<Channel>) => void

/** Tells the window, or nobody while there is none: pushes are never queued. */
export type Push = <Channel extends PushChannel>(channel: Channel, ...values: PushValues<Channel>) => void
