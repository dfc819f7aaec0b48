/** The words in which the contract is written. Their types exist only for the compiler. */

export interface RequestEntry<Method extends string = string, Ask = unknown, Answer = unknown> {
  readonly method: Method
  /** A method without one sends nothing, whatever it is called with (a click event, say). */
  readonly hasPayload: boolean
  readonly types?: { ask: Ask; answer: Answer }
}

declare const answersByKind: unique symbol

/** The answer of a channel whose requests have a `kind`: `Answers` names the result of each. */
export interface ByKind<Answers> {
  readonly [answersByKind]: Answers
}

type KindOf<Ask> = Ask extends { kind: infer Kind extends string } ? Kind : never

export interface PushEntry<Method extends string | null = string | null, Values extends unknown[] = unknown[]> {
  readonly method: Method
  readonly types?: Values
}

export function request<Method extends string>(method: Method) {
  return {
    answers: <Answer>(): RequestEntry<Method, void, Answer> => ({ method, hasPayload: false }),
    takes: <Ask>() => ({
      answers: <Answer>(): RequestEntry<Method, Ask, Answer> => ({ method, hasPayload: true }),
      /** Doesn't compile while a kind of the request has no result. */
      answersByKind: <Answers extends Record<KindOf<Ask>, unknown>>(): RequestEntry<
        Method,
        Ask,
        ByKind<Pick<Answers, KindOf<Ask>>>
      > => ({ method, hasPayload: true }),
    }),
  }
}

export function push<Method extends string | null>(method: Method) {
  return { carries: <Values extends unknown[]>(): PushEntry<Method, Values> => ({ method }) }
}
