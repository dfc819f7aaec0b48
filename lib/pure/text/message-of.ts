export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error))

/** The failure's own sentence, or `fallback` when it has none. */
export const failureText = (error: unknown, fallback: string): string =>
  (error instanceof Error && error.message) || fallback
