/*
 * Remembers which edition of each tool family a thread was given, as one small text file per
 * family under `home`, and turns these records into flags for the rest of the program. Reading and
 * writing go through the same list of families and the same paths. A missing record means that the
 * thread lacks those tools.
 */
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { RegisteredTools } from '../../tools/index.ts'

/** A thread keeps its tools for life. A small file for each family says which edition of them it was given. */
export const toolRecordFolders = {
  exposure: 'business-tool-exposure',
  sandbox: 'sandbox-contracts',
  browser: 'browser-contracts',
  cloudDrive: 'cloud-drive-contracts',
  webSearch: 'web-search-contracts',
  localPlans: 'local-plan-contracts',
} as const

type Family = keyof typeof toolRecordFolders
export type ToolRecords = Partial<Record<Family, string>>

export const newestEditions = {
  exposure: 'deferred/v1',
  sandbox: 'vrd.sandbox-tools/v1',
  browser: 'browser-agent/v5',
  cloudDrive: 'vrd.cloud-drive-tools/v2',
  webSearch: 'vrd.web-search/v1',
  localPlans: 'vrd.local-plan-tools/v1',
} as const

/** The browser's record of a thread that has none of the older browser tools. */
export const workspaceShowOnly = 'workspace-show/v1'

/**
 * Both reading and writing run over this list, so a family added to the folders is covered by
 * both.
 */
const families = Object.keys(toolRecordFolders) as Family[]
const pathOf = (home: string, family: Family, threadId: string) =>
  join(home, toolRecordFolders[family], `${threadId}.txt`)

/**
 * Worked out while the module loads, so it must stay below the editions that `registeredToolsOf`
 * compares with.
 */
export const noRegisteredTools = registeredToolsOf({}, false)

/** A record that can't be read counts as none. */
export async function readToolRecords(home: string, threadId: string): Promise<ToolRecords> {
  const read = (family: Family) => readFile(pathOf(home, family, threadId), 'utf8').catch(() => undefined)
  return Object.fromEntries(await Promise.all(families.map(async family => [family, await read(family)])))
}

export async function writeToolRecords(home: string, threadId: string, records: ToolRecords): Promise<void> {
  await Promise.all(
    families.map(async family => {
      await mkdir(join(home, toolRecordFolders[family]), { recursive: true, mode: 0o700 })
      // A family without an edition gets its folder but no file, and a file that is there already
      // stays as it is.
      const edition = records[family]
      // Written without a line break at the end, because the text is compared as a whole when read
      // back. The file is for its owner alone.
      if (edition) await writeFile(pathOf(home, family, threadId), edition, { mode: 0o600 })
    }),
  )
}

export function registeredToolsOf(records: ToolRecords, subagentSummaryRegistered: boolean): RegisteredTools {
  // Later browser editions include the abilities of earlier ones, so one number answers several
  // flags. `browser-agent/v4` gives 4: resuming and autonomous resuming, but no structured
  // results. A missing record or `workspace-show/v1` gives 0, and the latter still counts for
  // `workspaceShowRegistered`.
  const browserEdition = Number(/^browser-agent\/v([1-5])$/.exec(records.browser ?? '')?.[1] ?? 0)
  return {
    sandboxRegistered: records.sandbox === newestEditions.sandbox,
    browserRegistered: browserEdition >= 1,
    browserResumeRegistered: browserEdition >= 2,
    browserAutonomousResumeRegistered: browserEdition >= 4,
    browserStructuredRegistered: browserEdition >= 5,
    workspaceShowRegistered: browserEdition >= 1 || records.browser === workspaceShowOnly,
    cloudDriveRegistered: /^vrd\.cloud-drive-tools\/v[12]$/.test(records.cloudDrive ?? ''),
    webSearchRegistered: records.webSearch === newestEditions.webSearch,
    localPlanRegistered: records.localPlans === newestEditions.localPlans,
    subagentSummaryRegistered,
  }
}
