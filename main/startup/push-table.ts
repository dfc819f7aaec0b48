import type { PushChannel, PushValues } from '../../common/bridge/index.ts'
import type { DesktopCore } from '../core/index.ts'

/** For each channel, how to subscribe the function that pushes on it. */
type PushTable = { [Channel in PushChannel]?: (tell: (...values: PushValues<Channel>) => void) => unknown }

export type PushSources = DesktopCore

function pushTable({ presence }: PushSources): PushTable {
  return {
    'vrd:desktop-presence': tell => presence.events.on('change', tell),
  }
}

/** Passes the services' events on to the window. */
export function wirePushes(sources: PushSources): void {
  const table = pushTable(sources)
  const wire = <Channel extends PushChannel>(channel: Channel) =>
    table[channel]?.((...values) => sources.push(channel, ...values))
  for (const channel of Object.keys(table) as PushChannel[]) wire(channel)
}
