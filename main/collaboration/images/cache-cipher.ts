import { createHmac } from 'node:crypto'
import type { Sealer } from '../../../lib/files/sealed-store.ts'
import { frameOverheadBytes, loadCacheKey, openFrame, sealFrame } from '../cache-key.ts'

const magic = Buffer.from('VLCI1', 'ascii')

export const recordOverheadBytes = magic.length + frameOverheadBytes

/** One owner's cache key. A record is bound to its owner and its id: moved to another name or folder, it doesn't open. */
export class CacheCipher {
  private constructor(
    private readonly owner: string,
    private readonly key: Buffer,
  ) {}

  static async load(keyFile: string, owner: string, sealer: Sealer): Promise<CacheCipher> {
    return new CacheCipher(owner, await loadCacheKey(keyFile, { version: 1, owner }, sealer))
  }

  /** Keyed, so that the names in the folder don't tell whose pictures were seen. */
  entryId(path: string): string {
    return createHmac('sha256', this.key).update(path).digest('hex')
  }

  seal(recordId: string, plain: Uint8Array): Buffer {
    return Buffer.concat([magic, sealFrame(this.key, this.binding(recordId), plain)])
  }

  open(recordId: string, record: Buffer): Buffer {
    if (!magic.equals(record.subarray(0, magic.length))) throw new Error('Invalid cache record')
    return openFrame(this.key, this.binding(recordId), record.subarray(magic.length))
  }

  forget(): void {
    this.key.fill(0)
  }

  private binding(recordId: string): string {
    return `${this.owner}\n${recordId}`
  }
}
