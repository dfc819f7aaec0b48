import type { Browser, Chromium } from '../chromium/chromium.ts'
import type { PartitionOptions } from '../interface/partitions.ts'
import type { WindowHolder } from '../window/window-holder.ts'
import type { WindowPage } from '../window/window-page.ts'
import type { FocusLoans } from './focus-loans.ts'
import type { Rules } from './rules.ts'
import type { SiteServer } from './site-server.ts'
import type { Stage } from './stage.ts'

/** What all guests share. */
export interface GuestDependencies {
  chromium: Chromium
  holder: WindowHolder
  /** As Chromium knows it. */
  windowOrigin: string
  /** Chromium writes each download here, named by its id, and prints are made here. */
  passingFolder: string
  quit(): void
}

/** What the guests of one partition share. */
export interface Home {
  options: PartitionOptions
  rules: Rules
  site: SiteServer | undefined
  /** Aborts when the partition is closed. */
  closed: AbortSignal
}

/** What the guests of one document of the window share. */
export interface Host {
  readonly dependencies: GuestDependencies
  readonly browser: Browser
  readonly window: WindowPage
  readonly stage: Stage
  readonly focus: FocusLoans
  readonly hasOpenDialog: boolean
  checkIsDrawn(): void
}
