/** Operational lines are JSON, one a line, so that they can be searched and counted. */
export function logEvent(event: string, fields: Record<string, unknown> = {}): void {
  console.warn(JSON.stringify({ event, ...fields }))
}

export function reportStartupFailure(error: unknown): void {
  console.error('VRD startup failed:', error instanceof Error ? error.message : 'unknown')
}
