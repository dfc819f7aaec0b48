import { readFile } from 'node:fs/promises'
import { newId } from '../../../lib/pure/clock.ts'
import { matches } from '../../../lib/pure/records.ts'
import type { Sealer } from '../../../lib/sealed-store.ts'
import { writeAtomic } from '../../../lib/write-atomic.ts'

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
