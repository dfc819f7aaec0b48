/** Operational lines are JSON, one a line, so that they can be searched and counted. */
export function logEvent(event: string, fields: Record<string, unknown> = {}): void {
  console.warn(JSON.stringify({ event, ...fields }))
}

/** What was begun in the background and failed unheard must not end every task that runs beside it. */
export function reportUnhandledFailure(error: unknown): void {
  console.error('Unhandled failure:', error)
}

export function reportStartupFailure(error: unknown): void {
  console.error('VRD startup failed:', error instanceof Error ? error.message : 'unknown')
}
