import { initialStorageProgress } from '../../../common/local-storage-progress.ts'
import type { PiecewiseSealer } from '../../../lib/files/sealed-store.ts'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { SingleFlight } from '../../../lib/pure/waiting/single-flight.ts'
import type { LegacySecrets } from '../../../shell/index.ts'
import { LegacySecretReader } from './legacy/legacy-secret-reader.ts'
import { LocalStorageVault, type ReportProgress } from './local-storage-vault.ts'
import { openingRefused, stoppedWhileWaiting } from './storage-errors.ts'

/** The sealed data of one user-data folder. Start-up makes it first and opens it last; see README.md. */
export class LocalStorage {
  /** All that services see. They may use it at once: its calls wait until the storage is open, or given up. */
  readonly sealer: PiecewiseSealer = {
    encrypt: async text => (await this.vault.promise).encrypt(text),
    encryptInto: async (file, pieces) => (await this.vault.promise).encryptInto(file, pieces),
    decryptFrom: async (file, take) => (await this.vault.promise).decryptFrom(file, take),
    decrypt: async bytes => (await this.vault.promise).decrypt(bytes),
  }

  private readonly vault = deferred<LocalStorageVault>()
  private readonly opening = new SingleFlight<void>()
  private readonly stopping = new AbortController()
  private readonly legacyReader: LegacySecretReader
  private isOpen = false

  constructor(
    readonly root: string,
    legacySecrets: LegacySecrets,
  ) {
    this.legacyReader = new LegacySecretReader(legacySecrets, this.stopping.signal)
    // A stop is no failure when nobody was waiting.
    this.vault.promise.catch(() => {})
  }

  /** May be called again after a failure: what was migrated then is only verified now. */
  async open(onProgress: ReportProgress): Promise<void> {
    if (this.stopping.signal.aborted) throw openingRefused()
    if (!this.isOpen) await this.opening.run(() => this.openVault(onProgress))
  }

  /** Gives the opening up for good. Storage that is open stays so, for the last writes of the shutdown. */
  stop(): void {
    if (this.isOpen) return
    this.stopping.abort(stoppedWhileWaiting())
    this.vault.reject(this.stopping.signal.reason)
  }

  legacyReadCompletion(): Promise<boolean> | undefined {
    return this.legacyReader.completion()
  }

  private async openVault(onProgress: ReportProgress): Promise<void> {
    const { signal } = this.stopping
    let last = initialStorageProgress
    const hintAtAuthorization = () => {
      if (!this.isOpen) onProgress({ ...last, phase: 'authorization' })
    }
    const decryptLegacy = (bytes: Uint8Array) => this.legacyReader.read(bytes, hintAtAuthorization)
    const vault = await LocalStorageVault.create({ root: this.root, decryptLegacy, signal }, progress => {
      last = progress
      onProgress(progress)
    })
    if (signal.aborted) throw openingRefused()
    this.isOpen = true
    this.vault.resolve(vault)
  }
}
