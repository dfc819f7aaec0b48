/*
 * Offers the application its way into partitions and the engine's version, loading the partition
 * code on first use and sharing one `Partitions` among later calls.
 */
import type { Guests } from '../interface/partitions.ts'
import type { Partitions } from './partitions.ts'
import type { GuestDependencies } from './scopes.ts'

/** Nothing of the guests is loaded before the first partition is opened. */
export function createGuests(dependencies: GuestDependencies): Guests {
  let partitions: Promise<Partitions> | undefined
  return {
    async openPartition(options) {
      partitions ??= import('./partitions.ts').then(({ Partitions }) => new Partitions(dependencies))
      return (await partitions).open(options)
    },

    async engine() {
      const { session } = await dependencies.chromium.browser()
      const { product, userAgent } = await session.send('Browser.getVersion')
      // A product of `Chrome/1.2.3` gives `1.2.3`; without a slash, `indexOf` gives -1 and the
      // whole text is kept.
      return { version: product.slice(product.indexOf('/') + 1), userAgent }
    },
  }
}
