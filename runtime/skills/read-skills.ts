/*
 * Turns the skill files that a search found into records, using only the YAML between the two
 * "---" lines at the top of each. Files are read one after another, so the records keep the order
 * of the search, and whatever goes wrong with one becomes an error beside those of the search.
 */
import { createReadStream } from 'node:fs'
import * as v from 'valibot'
import type { SkillListing, SkillRecord } from '../../common/runtime/index.ts'
import { readBounded } from '../../lib/files/read-bounded.ts'
import { KiB } from '../../lib/pure/sizes.ts'
import { messageOf } from '../../lib/pure/text/message-of.ts'
import { describeIssues } from '../tools/arguments.ts'
import type { FoundSkills, SkillFile } from './find-skills.ts'

const frontMatterLimitBytes = 32 * KiB
const frontMatter = /^\ufeff?---[ \t]*\r?\n(.*?)\r?\n---[ \t]*(?:\r?\n|$)/s

/**
 * Line breaks and runs of spaces become one space before the length is checked, so a name or
 * description fits on one line of a list, and one of spaces alone is refused.
 */
const line = (maxLength: number) =>
  v.pipe(
    v.string(),
    v.transform(text => text.replace(/\s+/g, ' ').trim()),
    v.nonEmpty(),
    v.maxLength(maxLength),
  )

const detail = v.optional(v.string())
const dependencySchema = v.object({
  type: v.string(),
  value: v.string(),
  description: detail,
  transport: detail,
  command: detail,
  url: detail,
})

const metadataSchema = v.object({
  name: line(100),
  description: line(2000),
  shortDescription: v.optional(line(2000)),
  interface: v.optional(v.object({ displayName: v.optional(line(100)) })),
  enabled: v.optional(v.boolean(), true),
  dependencies: v.optional(v.object({ tools: v.array(dependencySchema) })),
})

/** A skill that can't be read is named among the errors and hides no other. */
export async function readSkills(found: FoundSkills): Promise<Omit<SkillListing, 'cwd'>> {
  const skills: SkillRecord[] = []
  const errors = [...found.errors]
  for (const file of found.files) {
    try {
      skills.push(await readSkill(file))
    } catch (error) {
      errors.push({ path: file.path, message: messageOf(error) })
    }
  }
  return { skills, errors }
}

async function readSkill({ path, scope }: SkillFile): Promise<SkillRecord> {
  // The end of a stream is inclusive, hence the minus one: bytes 0 to 32767. A longer body does no
  // harm, but a closing "---" beyond that counts as missing.
  const start = await readBounded(createReadStream(path, { end: frontMatterLimitBytes - 1 }), frontMatterLimitBytes)
  const yaml = start.toString().match(frontMatter)?.[1]
  if (yaml === undefined) {
    throw new Error('The file must begin with its name and description between two lines of "---".')
  }
  const { parse } = await import('yaml')
  const result = v.safeParse(metadataSchema, parse(yaml, { logLevel: 'error' }))
  if (!result.success) throw new Error(describeIssues(result.issues))
  return { ...result.output, scope, path, pluginId: null }
}
