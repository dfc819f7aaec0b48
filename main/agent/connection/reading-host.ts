/*
 * Narrows the connection to what its readers need. The getters fetch their value at each access,
 * so a reader that keeps this object sees a later owner, epoch or state, which properties copied
 * at creation would miss.
 */
import type { ReadingHost } from '../reading/reading-host.ts'
import type { ConnectionContext } from './context.ts'
import type { ItemProjection } from './item-projection.ts'
import type { RuntimeConnector } from './runtime/runtime-connector.ts'

/** The connection as a search, a share or an image viewer sees it. */
export function readingHostOf(
  context: ConnectionContext,
  projection: ItemProjection,
  connector: RuntimeConnector,
): ReadingHost {
  return {
    get state() {
      return context.state
    },
    get owner() {
      return context.owner
    },
    get epoch() {
      return context.epoch
    },
    get attachmentRoot() {
      return context.attachmentRoot
    },
    get userMessages() {
      return context.userMessages
    },
    get imageSnapshots() {
      return projection.pictures.snapshots
    },
    // The arrows call each method on its own object. Handing over the bare method would lose its
    // this.
    authorize: () => context.authorize(),
    guard: () => context.guard(),
    connect: () => connector.connect(),
    projectItem: item => projection.project(item),
    projectWithMedia: (item, threadId) => projection.displayItem(item, threadId),
    settleImageCaptures: () => projection.pictures.settled(),
  }
}
