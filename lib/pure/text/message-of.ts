import { isValiError } from 'valibot'

export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error))

/** The failure's own sentence. `fallback` words one that has none for the user, such as an answer of the wrong shape. */
export const failureText = (error: unknown, fallback: string): string =>
  (error instanceof Error && !isValiError(error) && error.message) || fallback
