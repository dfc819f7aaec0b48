/*
 * Reads one legal document through the desktop when the store starts, and again whenever `load` is
 * called.
 */
import type { LegalDocument, LegalDocumentKey } from '../../../common/account/index.ts'
import type { DesktopApi } from '../../../common/bridge/index.ts'
import { askDesktop, LatestRun, Store } from '../../base/index.ts'

/** One legal document. With neither the document nor an error, it is being read. */
export class AgreementStore extends Store<{ agreement?: LegalDocument; error?: string }> {
  private readonly loads = new LatestRun(this.signal)

  constructor(
    private readonly desktop: DesktopApi,
    private readonly key: LegalDocumentKey,
  ) {
    super({})
  }

  protected override onStart(): void {
    void this.load()
  }

  load(): Promise<void> {
    // Clearing the error brings the viewer back to its reading state. Failures arrive as an answer
    // that isn't `ok`, with the sentence to show.
    this.set({ error: undefined })
    return this.loads.run(
      () => askDesktop(() => this.desktop.registrationDocument(this.key), '协议暂不可用，请重试。'),
      answer => this.set(answer.ok ? { agreement: answer.value } : { error: answer.message }),
    )
  }
}
