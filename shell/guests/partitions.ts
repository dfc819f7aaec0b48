/*
 * Opens partitions and keeps one host for the guests of all of them. Each partition receives a
 * function instead of a host, since a host serves one document of the window and is replaced once
 * its stage has ended. The first partition to ask gets it created.
 */
import type { Partition, PartitionOptions } from '../interface/partitions.ts'
import { ChromiumPartition } from './chromium-partition.ts'
import { GuestHost } from './guest-host.ts'
import { Rules } from './rules.ts'
import type { GuestDependencies } from './scopes.ts'
import { SiteServer } from './site-server.ts'

/** Partitions outlive the window's documents; their guests don't. */
export class Partitions {
  private host: GuestHost | undefined
  private lastGuestId = 0

  constructor(private readonly dependencies: GuestDependencies) {
    dependencies.holder.events.on('document-gone', () => this.host?.end())
    dependencies.holder.events.on('input-blocked', () => this.host?.placeAll())
  }

  async open(options: PartitionOptions): Promise<Partition> {
    const site = options.site && (await SiteServer.start(options.site))
    return new ChromiumPartition({ options, site, rules: new Rules(options) }, () => this.liveHost())
  }

  private liveHost(): GuestHost {
    if (!this.host || this.host.stage.ended.aborted) {
      // The counter stays here, so ids continue across hosts: after guest 3 the next host begins
      // with 4.
      this.host = new GuestHost(this.dependencies.holder.livePage(), this.dependencies, () => ++this.lastGuestId)
    }
    return this.host
  }
}
