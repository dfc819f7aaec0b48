/*
 * Reads build-info.json from the code folder and checks its shape. A missing file, broken JSON or
 * a field of the wrong type rejects the promise, so callers never see a partial result.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import * as v from 'valibot'

/**
 * Only version and channel are required. An absent flag reads as false, while an absent buildId or
 * sourceCommit stays undefined.
 */
const buildInfoSchema = v.object({
  version: v.string(),
  channel: v.string(),
  buildId: v.optional(v.string()),
  sourceCommit: v.optional(v.string()),
  releaseEligible: v.optional(v.boolean(), false),
  libraryAvailable: v.optional(v.boolean(), false),
})

export type BuildInfo = v.InferOutput<typeof buildInfoSchema>

export async function readBuildInfo(codeFolder: string): Promise<BuildInfo> {
  return v.parse(buildInfoSchema, JSON.parse(await readFile(join(codeFolder, 'build-info.json'), 'utf8')))
}
