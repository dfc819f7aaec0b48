import { invalidInput } from '../../../common/errors/index.ts'
import { keepNewest } from '../../../lib/pure/ring.ts'

const rememberedLimit = 1000

/** Which tab each of the window's `create` requests has opened, so that a repeated one opens no second. */
export class CreatedTabs {
  private readonly created = new Map<string, { url: unknown; tabId: string }>()

  findTabId(key: string, url: unknown): string | undefined {
    const known = this.created.get(key)
    if (known && known.url !== url) throw invalidInput('打开请求的目标已变化。')
    return known?.tabId
  }

  remember(key: string, url: unknown, tabId: string): void {
    keepNewest(this.created, key, { url, tabId }, rememberedLimit)
  }
}
