interface ModelStreamErrorOptions {
  permanent?: boolean
  retryAfterMs?: number
}

/** Why a stream is parked, in words for the user. A permanent one ends automatic recovery. */
export class ModelStreamError extends Error {
  override readonly name = 'ModelStreamError'
  readonly permanent: boolean
  readonly retryAfterMs: number

  constructor(message: string, { permanent = false, retryAfterMs = 0 }: ModelStreamErrorOptions = {}) {
    super(message)
    this.permanent = permanent
    this.retryAfterMs = retryAfterMs
  }
}

export const permanentError = (message: string) => new ModelStreamError(message, { permanent: true })

/** A refusal that the runtime gets unchanged, since it reads quotas and their reset times from it. */
export class ModelRequestRejected extends Error {
  override readonly name = 'ModelRequestRejected'

  constructor(readonly answer: Response) {
    super('MODEL_REQUEST_REJECTED')
  }
}
