/*
 * Keeps sealed image references on disk, one file per owner and scope. A caller first turns its
 * identifying parts into a scope through a keyed hash, then uses that scope in a place to find,
 * write or remove a record. The hash key lies sealed in the same root and is made on first use. A
 * lookup that fails counts as nothing found, whereas trouble with the key or with writing reaches
 * the caller.
 */
import { createHmac, randomBytes } from 'node:crypto'
import { link, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { readFileBounded } from '../../../lib/files/read-bounded.ts'
import type { Sealer } from '../../../lib/files/sealed-store.ts'
import { writeAtomic } from '../../../lib/files/write-atomic.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { KiB } from '../../../lib/pure/sizes.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import { unlessMissing } from '../../../lib/system-error.ts'
import { type ImageDescriptor, type ProviderImageReference, validateImageReference } from './image-references.ts'

export interface ReferenceFilesDependencies {
  root: string
  sealer: Sealer
  clock: Clock
}

/** Where one reference is kept. */
export interface ReferencePlace {
  owner: string
  scope: string
}

const keyBytes = 32
const fileLimitBytes = 16 * KiB

/** The sealed references on disk, under names that reveal neither the image nor the credential. */
export class ReferenceFiles {
  private scopeKey: Promise<Buffer> | undefined

  constructor(private readonly dependencies: ReferenceFilesDependencies) {}

  async scopeOf(parts: (string | null)[]): Promise<string> {
    // The promise itself is cached, so overlapping calls share one reading or creation of the key.
    // A failure clears the field, and the next call tries afresh instead of getting the old
    // rejection.
    this.scopeKey ??= this.obtainScopeKey().catch(cause => {
      this.scopeKey = undefined
      throw new Error('IMAGE_REF_SECURE_STORAGE', { cause })
    })
    // JSON keeps the parts apart: ['ab', 'c'] and ['a', 'bc'] give different scopes, and so do
    // null and 'null'.
    return createHmac('sha256', await this.scopeKey)
      .update(JSON.stringify(parts))
      .digest('hex')
  }

  async find(place: ReferencePlace, image: ImageDescriptor): Promise<ProviderImageReference | undefined> {
    const { sealer, clock } = this.dependencies
    try {
      const { scope, record } = JSON.parse(
        await sealer.decrypt(await readFileBounded(this.pathOf(place), fileLimitBytes)),
      )
      // Whatever remains besides these three fields must equal the descriptor exactly, so a record
      // with an additional field is no match either.
      const { fileId, createdAt, expiresAt, ...described } = fieldsOf(record)
      if (scope !== place.scope || !isDeepStrictEqual(described, image)) return undefined
      return validateImageReference({ fileId, createdAt, expiresAt }, image, clock.now())
    } catch {
      // The runtime uploads the image again.
      return undefined
    }
  }

  /** `check` may call the write off until the last moment. */
  async write(place: ReferencePlace, record: ProviderImageReference, check: () => void | Promise<void>): Promise<void> {
    const sealed = await this.dependencies.sealer.encrypt(JSON.stringify({ scope: place.scope, record }))
    // A throw here leaves the file on disk as it was, because nothing has been written yet.
    await check()
    await writeAtomic(this.pathOf(place), sealed, { lastCheck: check })
  }

  remove(place: ReferencePlace): Promise<void> {
    return rm(this.pathOf(place), { force: true })
  }

  private pathOf({ owner, scope }: ReferencePlace): string {
    return join(this.dependencies.root, sha256Hex(owner), `${scope}.enc`)
  }

  private async obtainScopeKey(): Promise<Buffer> {
    const { root, sealer } = this.dependencies
    const path = join(root, 'scope-key.enc')
    let sealed: Uint8Array | undefined = await unlessMissing(readFile(path))
    if (!sealed) {
      sealed = await sealer.encrypt(randomBytes(keyBytes).toString('base64'))
      await writeAtomic(path, sealed, { move: moveUnlessTaken })
    }
    // Decoding base64 skips bad characters instead of throwing, so the length check below is what
    // notices a damaged key.
    const key = Buffer.from(await sealer.decrypt(sealed), 'base64')
    if (key.length !== keyBytes) throw new Error('The scope key has the wrong length')
    return key
  }
}

async function moveUnlessTaken(temporary: string, path: string): Promise<void> {
  // A hard link fails when the path exists, where a rename would replace the key and change the
  // scope of every reference already stored.
  await link(temporary, path)
  await rm(temporary)
}
