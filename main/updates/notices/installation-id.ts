import { readFile } from 'node:fs/promises'
import type { Sealer } from '../../../lib/files/sealed-store.ts'
import { writeAtomic } from '../../../lib/files/write-atomic.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { matches } from '../../../lib/pure/records.ts'

/** It serves statistics only: one that can't be read is replaced, and one that can't be written lasts for this run. */
export async function loadInstallationId(path: string, sealer: Sealer): Promise<string> {
  const stored = await readFile(path)
    .then(bytes => sealer.decrypt(bytes))
    .catch(() => undefined)
  if (matches(stored, /^[0-9a-f-]{20,80}$/i)) return stored
  const id = newId()
  await sealer
    .encrypt(id)
    .then(bytes => writeAtomic(path, bytes))
    .catch(() => {})
  return id
}
