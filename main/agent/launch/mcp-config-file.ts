/*
 * Loads and replaces the JSON file in an account's home that names its tool servers. Both
 * directions go through the same schema and the same 16 KiB limit, so what is written can be read
 * back. A write first copies the present file to a backup and goes on only if that file was itself
 * valid. Failures reach the caller as standard errors, with separate codes for a file that can't
 * be reached and one that is wrong.
 */
import { randomUUID } from 'node:crypto'
import type { Stats } from 'node:fs'
import { lstat, writeFile } from 'node:fs/promises'
import { isAbsolute, join } from 'node:path'
import * as v from 'valibot'
import { standardError } from '../../../common/errors/index.ts'
import { readFileBounded } from '../../../lib/files/read-bounded.ts'
import { writeAtomic } from '../../../lib/files/write-atomic.ts'
import { parseJson } from '../../../lib/pure/records.ts'
import { KiB } from '../../../lib/pure/sizes.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import { unlessMissing } from '../../../lib/system-error.ts'

const fileName = 'vrd-mcp.json'
const limitBytes = 16 * KiB

/**
 * Refuses characters below the space, such as a line break. DEL (0x7f) passes here and is escaped
 * when the launch line is made.
 */
const absolutePath = v.pipe(
  v.string(),
  v.maxLength(4096),
  v.check(path => isAbsolute(path) && [...path].every(character => character >= ' ')),
)

/**
 * Strict at both levels: an unknown member makes the whole file invalid instead of being dropped
 * at the next write.
 */
const mcpConfigSchema = v.strictObject({
  schemaVersion: v.literal(1),
  cloud: v.boolean(),
  local: v.optional(v.strictObject({ python: absolutePath, repository: absolutePath })),
})

/** The tool servers that an account's runtimes start beside their own tools. */
export type McpConfig = v.InferOutput<typeof mcpConfigSchema>

/**
 * Shared by all homes, so that a backup and its replacement run as one job.
 */
const writes = new SerialQueue()

export async function readMcpConfig(home: string): Promise<McpConfig> {
  const path = join(home, fileName)
  // lstat looks at the link and not at its target, which is how a symbolic link fails the isFile
  // test below.
  const stats = await unlessMissing(lstat(path)).catch(cause => {
    throw standardError('MCP_CONFIG_UNAVAILABLE', { cause })
  })
  // No file is a normal state and means that no server is configured.
  if (!stats) return { schemaVersion: 1, cloud: false }
  if (!isSmallFile(stats)) throw standardError('MCP_CONFIG_INVALID')
  // The size was checked above, but the file can grow in between, so the read is bounded too.
  const bytes = await readFileBounded(path, limitBytes).catch(cause => {
    throw standardError(cause.syscall === 'open' ? 'MCP_CONFIG_UNAVAILABLE' : 'MCP_CONFIG_INVALID', { cause })
  })
  return parseMcpConfig(bytes)
}

/** Keeps the file that it replaces. One that can't be understood isn't replaced: somebody may have written it by hand. */
export async function writeMcpConfig(home: string, config: McpConfig): Promise<void> {
  // Validated before the queue is entered, so a bad config touches nothing on disk. An undefined
  // `local` disappears in the JSON.
  const text = `${JSON.stringify(validateMcpConfig(config), null, 2)}\n`
  // A file that can't be read back would keep every runtime from starting.
  if (Buffer.byteLength(text) > limitBytes) throw standardError('MCP_CONFIG_INVALID')
  const path = join(home, fileName)
  await writes.run(async () => {
    await backUp(path)
    await writeAtomic(path, text)
  })
}

async function backUp(path: string): Promise<void> {
  const stats = await unlessMissing(lstat(path))
  if (!stats) return
  if (!isSmallFile(stats)) throw standardError('MCP_CONFIG_UNSAFE')
  const bytes = await readFileBounded(path, limitBytes)
  // Called only for its throw, which stops the write before the old file is replaced.
  parseMcpConfig(bytes)
  // `wx` fails rather than overwrite an existing backup, and the mode leaves the copy to its
  // owner.
  await writeFile(`${path}.backup-${randomUUID()}`, bytes, { flag: 'wx', mode: 0o600 })
}

function isSmallFile(stats: Stats): boolean {
  return stats.isFile() && stats.size <= limitBytes
}

function parseMcpConfig(bytes: Buffer): McpConfig {
  return validateMcpConfig(parseJson(bytes.toString()))
}

function validateMcpConfig(value: unknown): McpConfig {
  if (!v.is(mcpConfigSchema, value)) throw standardError('MCP_CONFIG_INVALID')
  return value
}
