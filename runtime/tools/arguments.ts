import * as v from 'valibot'

/** Checks a call's arguments. The failure's message tells the model what to mend. */
export function readArguments<Schema extends v.GenericSchema>(schema: Schema, input: unknown): v.InferOutput<Schema> {
  const result = v.safeParse(schema, input)
  if (result.success) return result.output
  throw new Error(`Invalid arguments. ${describeIssues(result.issues)}`)
}

export function describeIssues(issues: readonly v.BaseIssue<unknown>[]): string {
  return issues.map(issue => [v.getDotPath(issue), issue.message].filter(Boolean).join(': ')).join('; ')
}
