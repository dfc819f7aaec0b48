import type { ByKind } from '../../../common/bridge/index.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'

/**
 * One handler for each kind, with that kind's result. Only `kind` has been checked in what it is given.
 * A long table is spread together from several files, each typed `Pick<KindHandlers<Answers>, …>`.
 */
export type KindHandlers<Answers> = {
  [Kind in keyof Answers]: (request: Record<string, unknown>) => Answers[Kind] | Promise<Answers[Kind]>
}

/** The only way to the result of a channel that answers by kind, so that no kind is forgotten or gets another's. */
export async function answerByKind<Answers>(
  payload: unknown,
  handlers: KindHandlers<Answers>,
  unknownKindError: () => Error,
): Promise<ByKind<Answers>> {
  const request = fieldsOf(payload)
  const { kind } = request
  if (typeof kind !== 'string' || !Object.hasOwn(handlers, kind)) throw unknownKindError()
  return (await handlers[kind as keyof Answers](request)) as ByKind<Answers>
}
