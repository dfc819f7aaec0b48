import type { AnswerOf, AskOf, GatedChannel, PushChannel, PushValues } from '../../../common/bridge/index.ts'

/** The payload's type is what the window promises. A handler checks it before it trusts it. */
export type Handler<Channel extends GatedChannel> = (
  payload: AskOf<Channel>,
  senderId: number,
) => AnswerOf<Channel> | Promise<AnswerOf<Channel>>

export type RegisterHandler = <Channel extends GatedChannel>(channel: Channel, handler: Handler<Channel>) => void

/** Tells the window, or nobody while there is none: pushes are never queued. */
export type Push = <Channel extends PushChannel>(channel: Channel, ...values: PushValues<Channel>) => void
