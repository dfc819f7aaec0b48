import { access, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { writeAtomic } from '../../../lib/files/write-atomic.ts'
import { fieldsOf, matches } from '../../../lib/pure/records.ts'
import { targetName } from '../target.ts'
import type { ScienceManifest } from './science-manifest.ts'

/** One unpacked version of the environment. */
export interface Deployment {
  envelope: unknown
  manifest: ScienceManifest
  /** Empty, unless a repair made it. */
  suffix: string
  folder: string
}

export function planDeployment(root: string, envelope: unknown, manifest: ScienceManifest, suffix: string): Deployment {
  const name = `${manifest.version}-${targetName(manifest)}-${manifest.sha256.slice(0, 16)}${suffix}`
  return { envelope, manifest, suffix, folder: join(root, 'versions', name) }
}

/** Returns nothing unless the recorded deployment is there, was healthy, and still verifies. */
export async function findCurrentDeployment(root: string, verify: (envelope: unknown) => ScienceManifest) {
  try {
    const record = fieldsOf(JSON.parse(await readFile(join(root, 'current.json'), 'utf8')))
    // Early versions stored the bare envelope.
    const { envelope = record, suffix = '' } = record
    if (!matches(suffix, /^(-repair-[0-9a-f-]{36})?$/)) return undefined
    const deployment = planDeployment(root, envelope, verify(envelope), suffix)
    return (await isThere(deployment)) ? deployment : undefined
  } catch {
    return undefined
  }
}

export async function isThere({ folder, manifest }: Deployment): Promise<boolean> {
  const needed = ['healthy.json', manifest.python, manifest.rscript].map(path => access(join(folder, path)))
  return (await Promise.allSettled(needed)).every(({ status }) => status === 'fulfilled')
}

export async function recordAsCurrent(root: string, { envelope, manifest, suffix, folder }: Deployment): Promise<void> {
  const healthy = { at: new Date().toISOString(), sha256: manifest.sha256 }
  await writeFile(join(folder, 'manifest.json'), JSON.stringify(envelope))
  await writeFile(join(folder, 'healthy.json'), JSON.stringify(healthy))
  await writeAtomic(join(root, 'current.json'), JSON.stringify({ envelope, suffix }))
}
