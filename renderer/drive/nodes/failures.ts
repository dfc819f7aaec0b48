import { isValiError } from 'valibot'

/** `fallback` words a failure that has no message for the user, such as an answer of the wrong shape. */
export function failureText(error: unknown, fallback: string): string {
  return (error instanceof Error && !isValiError(error) && error.message) || fallback
}
