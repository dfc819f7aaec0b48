/*
 * Keeps the user's own model endpoints in one encrypted JSON file and turns it into views, a
 * catalog and launch settings. No copy stays in memory: each question reads, decrypts and parses
 * the file again. Changes pass through a queue, where the document is read, edited, given the next
 * revision, encrypted and written before `change` is emitted. Callers send back the revision they
 * last saw, so an edit based on an older state is refused.
 */
import { readFile } from 'node:fs/promises'
import type { AccountModelCatalog } from '../../../common/account/index.ts'
import type { EnterpriseModelView } from '../../../common/agent/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import type { Sealer } from '../../../lib/files/sealed-store.ts'
import { writeAtomic } from '../../../lib/files/write-atomic.ts'
import { Emitter } from '../../../lib/pure/emitter.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import { unlessMissing } from '../../../lib/system-error.ts'
import type { ModelSettings } from '../launch/model-settings.ts'
import type { HttpRequest } from '../model-proxy/http-bodies.ts'
import { emptyModelDocument, parseModelDocument, withoutProfile, withProfile } from './model-document.ts'
import { catalogOf, settingsOf, viewOf } from './model-views.ts'
import { probeEndpoint } from './probe-endpoint.ts'
import {
  checkModelConfigRevision,
  type EnterpriseModelDocument,
  readProfile,
  validateModelProfile,
} from './profile-rules.ts'

interface EnterpriseModelDependencies {
  path: string
  sealer: Sealer
  request: HttpRequest
  newId(): string
}

/** The model endpoints of the user's own. Every change starts by reading, so an unreadable file is never saved over. */
export class EnterpriseModelStore {
  readonly events = new Emitter<{ change: [] }>()
  /**
   * Two overlapping changes would otherwise start from the same revision, and the later write
   * would drop the earlier one. Reads don't wait here.
   */
  private readonly queue = new SerialQueue()

  constructor(private readonly dependencies: EnterpriseModelDependencies) {}

  async read(): Promise<EnterpriseModelView> {
    return viewOf(await this.stored())
  }

  async catalog(): Promise<AccountModelCatalog> {
    return catalogOf(await this.stored())
  }

  /** Without an id, those of the default profile, if there is one. */
  async settings(profileId?: string): Promise<ModelSettings | null> {
    const { profiles, defaultId, revision } = await this.stored()
    const profile = profiles.find(({ id }) => id === (profileId ?? defaultId))
    if (profile) return settingsOf(profile, revision)
    // Only a caller that named no profile gets null. A named one that is gone must fail, or the
    // work would move to another endpoint unnoticed.
    if (profileId === undefined) return null
    throw new DesktopError('MODEL_UNAVAILABLE', '所选模型配置已移除，请选择其他模型。')
  }

  save(input: unknown): Promise<EnterpriseModelView> {
    const { newId } = this.dependencies
    // Validation runs inside the queued edit, so its revision, duplicate and limit checks see the
    // very document that is being replaced.
    return this.update(document => withProfile(document, validateModelProfile(input, document, newId)))
  }

  change(kind: 'remove' | 'default', profileId: unknown, revision: unknown): Promise<EnterpriseModelView> {
    return this.update(document => {
      checkModelConfigRevision(revision, document)
      // Throws for an unknown id before anything is written, so the default can't be set to a
      // profile that doesn't exist.
      const { id } = readProfile(document, profileId)
      return kind === 'remove' ? withoutProfile(document, id) : { ...document, defaultId: id }
    })
  }

  /** Tries a profile against its endpoint, and stores nothing. */
  async test(input: unknown): Promise<EnterpriseModelView> {
    const { request, newId } = this.dependencies
    const document = await this.stored()
    await probeEndpoint(request, validateModelProfile(input, document, newId))
    // The probe runs outside the queue, so a save can land meanwhile. If revision 4 was tested and
    // 5 is stored now, the result is refused even though the endpoint answered well.
    if ((await this.stored()).revision !== document.revision) {
      throw new DesktopError('CONFIG_CHANGED', '测试期间配置已更新，请重新载入后再测试。')
    }
    return viewOf(document)
  }

  private async stored(): Promise<EnterpriseModelDocument> {
    const { path, sealer } = this.dependencies
    const bytes = await unlessMissing(readFile(path)).catch(() => {
      throw new DesktopError('MODEL_STORAGE_UNAVAILABLE', '模型配置暂时无法读取，请重试。')
    })
    try {
      // The `await` has to stay inside the `try`, or a failed decryption would get past the catch
      // below.
      return bytes ? parseModelDocument(JSON.parse(await sealer.decrypt(bytes))) : emptyModelDocument
    } catch {
      // The cause is dropped on purpose: a parser's message quotes the text, and that holds the keys.
      throw new DesktopError('MODEL_STORAGE_UNAVAILABLE', '模型配置暂时无法读取，原文件已保留。')
    }
  }

  private update(edit: (document: EnterpriseModelDocument) => EnterpriseModelDocument) {
    const { path, sealer } = this.dependencies
    return this.queue.run(async () => {
      const current = await this.stored()
      // The revision comes last, so no edit can set its own. The first save goes from 0 to 1, the
      // least that the parser accepts.
      const next = { ...edit(current), revision: current.revision + 1 }
      await writeAtomic(path, await sealer.encrypt(JSON.stringify(next)))
      // Emitted after the write, so a listener that reads at once finds the new state.
      this.events.emit('change')
      return viewOf(next)
    })
  }
}
