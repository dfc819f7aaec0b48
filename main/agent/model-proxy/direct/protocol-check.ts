/** The one failure of every translation. The runtime is told no more than that the connection broke. */
export const unsupported = (reason: string) => new Error('MODEL_PROTOCOL_UNSUPPORTED', { cause: reason })

export function requireProtocol(condition: unknown, reason: string): asserts condition {
  if (!condition) throw unsupported(reason)
}
