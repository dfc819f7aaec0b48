/*
 * Fetches one package and moves it, still packed, into the result; its version comes from the
 * fetched name, since the new name has none.
 */
import { rename } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { upstreamVersion, type Workshop } from './workshop.ts'

export async function packBlender(workshop: Workshop, result: string) {
  const fetched = await workshop.fetchPackage('blender')
  const file = 'blender.deb'
  await rename(fetched, join(result, file))
  return { file, version: upstreamVersion(basename(fetched)), ...(await workshop.measure(join(result, file))) }
}
