/*
 * Stores the parts of objects as files, and serves uploads and downloads to whoever holds a signed
 * address. The database holds the number of parts of each object, while the files on disk tell
 * which have arrived. An object must be opened before a part is accepted; then `addressFor` signs
 * an address and `serve` checks it and moves the bytes. An upload is written under a temporary
 * name and renamed once its digest matches.
 */
import { createHash, randomUUID } from 'node:crypto'
import {
  createReadStream,
  createWriteStream,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { HttpRefusal } from '../http/http-refusal.ts'
import { chunked, json, type Reply } from '../http/reply.ts'
import { mib, type ReceivedRequest } from '../http/request.ts'
import { minuteMs } from '../store/durations.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import { newSecret } from '../store/tokens.ts'
import { type Permit, readPermit, signAddress, storeHost } from './addresses.ts'

const addressLifetimeMs = 15 * minuteMs

export const objectTables = `
  CREATE TABLE objects (id TEXT PRIMARY KEY, part_count INTEGER NOT NULL);
  CREATE TABLE object_secret (secret TEXT NOT NULL)`

export interface ObjectStoreDependencies extends RecordDependencies {
  dataFolder: string
}

/** Bytes under an id, one file for each part. It knows no accounts: a signed address is the only right that counts. */
export class ObjectStore {
  readonly host = storeHost
  private readonly folder: string
  private readonly incoming: string
  private readonly secret: string

  constructor(private readonly dependencies: ObjectStoreDependencies) {
    const { database, dataFolder } = dependencies
    this.folder = join(dataFolder, 'objects')
    this.incoming = join(this.folder, 'incoming')
    // Whatever lies here was left by an upload that never finished, so it is cleared before new
    // ones come.
    rmSync(this.incoming, { recursive: true, force: true })
    mkdirSync(this.incoming, { recursive: true })
    const kept = database.find<{ secret: string }>('SELECT secret FROM object_secret')
    // The secret is kept in the database, so addresses signed before a restart still work after
    // it. It is made only when none is found.
    this.secret = kept?.secret ?? newSecret()
    if (!kept) database.run('INSERT INTO object_secret VALUES (?)', this.secret)
  }

  /** From now on the store takes the parts of this object. */
  open(objectId: string, partCount: number): void {
    // The count fixes which parts exist: reading, removing and `isWhole` all go by it. An id can
    // be opened once, as it is the primary key.
    this.dependencies.database.run('INSERT INTO objects VALUES (?, ?)', objectId, partCount)
  }

  /** Fills an open object of one part with bytes that the services hold themselves. */
  write(objectId: string, bytes: Uint8Array): void {
    writeFileSync(this.pathOf(objectId, 1), bytes)
  }

  storedParts(objectId: string): number[] {
    // Asks the disk and not a record: with parts 1 and 3 of three on disk this gives [1, 3].
    return this.partsOf(objectId).filter(part => existsSync(this.pathOf(objectId, part)))
  }

  isWhole(objectId: string): boolean {
    // An id that isn't open has no parts, and 0 equals 0, so the answer means something only for
    // an open object.
    return this.storedParts(objectId).length === this.partsOf(objectId).length
  }

  async *read(objectId: string): AsyncIterable<Buffer> {
    for (const part of this.partsOf(objectId)) {
      // A part is opened only when the one before it has been read, so memory stays near one chunk
      // of `mib` bytes however large the object is.
      yield* createReadStream(this.pathOf(objectId, part), { highWaterMark: mib })
    }
  }

  /** For a copy that is made inside a transaction. */
  readWhole(objectId: string): Buffer {
    // Reads synchronously, so no other work can slip in between, at the price of holding the whole
    // object in memory.
    return Buffer.concat(this.partsOf(objectId).map(part => readFileSync(this.pathOf(objectId, part))))
  }

  remove(objectId: string): void {
    // The files go before the row, because the row tells how many there are; without it the list
    // would be empty and the files would stay. Parts that never arrived are passed over.
    for (const part of this.partsOf(objectId)) rmSync(this.pathOf(objectId, part), { force: true })
    this.dependencies.database.run('DELETE FROM objects WHERE id = ?', objectId)
  }

  addressFor(permit: Omit<Permit, 'expiresAt'>): string {
    // The time is set here and not by the caller, so every address from this store lasts equally
    // long.
    return signAddress({ ...permit, expiresAt: this.dependencies.now() + addressLifetimeMs }, this.secret)
  }

  async serve(request: ReceivedRequest, body: AsyncIterable<Buffer>): Promise<Reply> {
    if (request.headers.authorization) {
      throw new HttpRefusal(400, 'CREDENTIAL_UNEXPECTED', 'The store takes no bearer token')
    }
    const permit = readPermit(request, this.secret, this.dependencies.now())
    // An address can outlive its object, so a valid signature isn't enough once the object has
    // been removed.
    this.requireOpen(permit.objectId)
    // A download gets all parts in order, whatever part the permit names. The signed size is
    // announced as the length, so it must be that of the whole object.
    if (permit.method === 'GET')
      return chunked('application/octet-stream', permit.sizeBytes, this.read(permit.objectId))
    // Comes before the body is read, so a request with wrong headers leaves no file behind.
    requireSignedHeaders(request, permit)
    await this.receive(permit, body)
    return json({})
  }

  /** A part gets its name only when it is whole and right, so one that is there after a kill can be trusted. */
  private async receive({ objectId, part, md5 }: Permit, body: AsyncIterable<Buffer>): Promise<void> {
    // A random name keeps two uploads of the same part apart while both are running. The folder
    // lies inside the store's own, so that the rename needs no copying.
    const temporary = join(this.incoming, randomUUID())
    const hash = createHash('md5')
    const detail = { objectId, part, receivedBytes: 0, stored: false }
    // Counts and hashes each chunk on its way to the disk, so the body is read once and never held
    // whole.
    async function* counted() {
      for await (const chunk of body) {
        detail.receivedBytes += chunk.length
        hash.update(chunk)
        yield chunk
      }
    }
    try {
      // Rejects when the body breaks off or the disk fails, and the `finally` below then cleans
      // up.
      await pipeline(counted, createWriteStream(temporary, { highWaterMark: mib }))
      if (hash.digest('base64') !== md5) throw new HttpRefusal(400, 'DIGEST_WRONG', 'The body has another MD5')
      // The upload may have been cancelled while its bytes came.
      this.requireOpen(objectId)
      // Nothing is awaited between the check and the rename, so no removal in this process can
      // come between them. A part that is sent again replaces the earlier file.
      renameSync(temporary, this.pathOf(objectId, part))
      detail.stored = true
    } finally {
      // Noted for failures as well: an upload that broke off shows the bytes that came and
      // `stored: false`.
      this.dependencies.noteEffect({ name: 'object-part.received', detail })
      // After the rename the temporary name no longer exists, so there is something to delete only
      // when the part wasn't stored.
      if (!detail.stored) await rm(temporary, { force: true })
    }
  }

  private requireOpen(objectId: string): void {
    // An unknown id counts as 0 parts, which is how a missing object is told from an open one.
    if (this.partCount(objectId) === 0) throw new HttpRefusal(404, 'OBJECT_NOT_FOUND', 'There is no such object')
  }

  private partCount(objectId: string): number {
    return this.dependencies.database.figure('SELECT part_count FROM objects WHERE id = ?', objectId)
  }

  private partsOf(objectId: string): number[] {
    // Parts are numbered from 1, as in the addresses: a count of 3 gives [1, 2, 3].
    return Array.from({ length: this.partCount(objectId) }, (_, index) => index + 1)
  }

  private pathOf(objectId: string, part: number): string {
    // Part 2 of object `abc` is the file `abc.2`.
    return join(this.folder, `${objectId}.${part}`)
  }
}

function requireSignedHeaders({ headers }: ReceivedRequest, { sizeBytes, md5 }: Permit): void {
  // The expected values come from the permit and so were covered by the signature. A missing
  // header is undefined, matches none of them and is refused.
  const signed = { 'content-length': String(sizeBytes), 'content-md5': md5, 'content-type': 'application/octet-stream' }
  for (const [name, value] of Object.entries(signed)) {
    if (headers[name] !== value) throw new HttpRefusal(403, 'SIGNATURE_INVALID', `${name} must be ${value}`)
  }
}
