// What the real guest and its fake have in common.

import type { GuestState } from '../interface/guests.ts'
import type { PartitionOptions } from '../interface/partitions.ts'
import type { Placement } from '../wire/guest-stage.ts'

export const blank = 'about:blank'

export const firstPlacement: Placement = { x: 0, y: 0, width: 1000, height: 700, visible: false, locked: false }

export function blankState(): GuestState {
  return { url: blank, title: '', loading: false, canGoBack: false, canGoForward: false, zoom: 1 }
}

/** Other schemes would pass the rules by, which see only what goes to a server. */
export function checkLoadable(url: string, { site }: PartitionOptions): void {
  const scheme = URL.canParse(url) ? new URL(url).protocol.slice(0, -1) : ''
  if (url !== blank && !['http', 'https', site?.scheme].includes(scheme)) {
    throw new Error(`A guest can't be sent to an address of the scheme "${scheme}"`)
  }
}
