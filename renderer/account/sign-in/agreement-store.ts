import type { LegalDocument, LegalDocumentKey } from '../../../common/account/index.ts'
import type { DesktopApi } from '../../../common/bridge/index.ts'
import type { Unsubscribe } from '../../../lib/pure/emitter.ts'
import { askDesktop, Store } from '../../base/index.ts'

/** One legal document. With neither the document nor an error, it is being read. */
export class AgreementStore extends Store<{ agreement?: LegalDocument; error?: string }> {
  constructor(
    private readonly desktop: DesktopApi,
    private readonly key: LegalDocumentKey,
  ) {
    super({})
  }

  override start(): Unsubscribe {
    void this.load()
    return () => {}
  }

  async load(): Promise<void> {
    this.set({ error: undefined })
    const answer = await askDesktop(() => this.desktop.registrationDocument(this.key), '协议暂不可用，请重试。')
    this.set(answer.ok ? { agreement: answer.value } : { error: answer.message })
  }
}
