/** The failure's own sentence, or nothing when it has none and the caller must word it. */
export function failureText(error: unknown): string | undefined {
  return (error instanceof Error && error.message) || undefined
}
