/*
 * Validates the whole argument of the tool and inspects the paths one after another. The result is
 * either the complete list of distinct files or a failure with every flaw; a partly valid list
 * yields no files.
 */
import type { Deliverable } from '../../../../common/conversation/index.ts'
import type { DynamicToolResult } from '../../../../common/runtime/index.ts'
import { hasOnlyKeys } from '../../../../lib/pure/records.ts'
import { maxDeliverables } from './definition.ts'
import { argumentsFailure, type DeliverableError, validationFailure } from './deliverable-errors.ts'
import { inspectDeliverable } from './inspect-deliverable.ts'

export type DeliverableValidation = { files: Deliverable[] } | { failure: DynamicToolResult }

/** Names every flaw at once, so that the model can repair the list in one go. Throws only what `check` throws. */
export async function validateDeliverablePaths(
  args: unknown,
  directory: string,
  check: () => Promise<void>,
): Promise<DeliverableValidation> {
  await check()
  if (!hasOnlyKeys(args, ['paths']) || !isPathList(args.paths)) return { failure: argumentsFailure() }

  // Keyed by real path, so a file given twice, or once through a link, appears once, at its first
  // position.
  const files = new Map<string, Deliverable>()
  const errors: DeliverableError[] = []
  for (const [index, path] of args.paths.entries()) {
    const inspection = await inspectDeliverable(path, directory, check)
    // `inspectDeliverable` turns a throw from `check` into a read problem. Checking again here
    // lets a stale call surface as a throw instead.
    await check()
    if ('error' in inspection) errors.push({ index, ...inspection.error })
    else if (!files.has(identityOf(inspection.file))) files.set(identityOf(inspection.file), inspection.file)
  }
  return errors.length > 0 ? { failure: validationFailure(errors) } : { files: [...files.values()] }
}

function isPathList(paths: unknown): paths is string[] {
  return Array.isArray(paths) && paths.length <= maxDeliverables && paths.every(path => typeof path === 'string')
}

function identityOf({ path }: Deliverable): string {
  // Windows paths usually ignore case, so `A.md` and `a.md` count as one file there. The listed
  // path keeps its own spelling.
  return process.platform === 'win32' ? path.toLowerCase() : path
}
