import type { EventSource } from '../../lib/pure/emitter.ts'
import type { Guest, PopupRequest, Shortcut } from './guests.ts'
import type { PageRequest, PageResponse } from './pages.ts'

export type ResourceType = 'mainFrame' | 'subFrame' | 'stylesheet' | 'script' | 'image' | 'font' | 'media' | 'other'

export interface GuestRequest {
  url: string
  method: string
  resourceType: ResourceType
}

export interface GuestNavigation {
  url: string
  isMainFrame: boolean
  isRedirect: boolean
}

export interface PermissionQuestion {
  /** Such as `geolocation`, `media`, `clipboard-read`, `clipboard-sanitized-write` and `fullscreen`. */
  permission: string
  origin: string
}

export interface LoginQuestion {
  origin: string
  isProxy: boolean
}

export interface DialogQuestion {
  kind: 'alert' | 'confirm' | 'prompt'
  /** The address of the frame that asks. */
  url: string
  message: string
  defaultValue: string
}

export interface DialogAnswer {
  accepted: boolean
  /** What a prompt answers. */
  value?: string
}

export type DownloadEnding = 'completed' | 'cancelled' | 'interrupted'

export interface GuestDownload {
  readonly url: string
  /** A file name without a folder. */
  readonly suggestedName: string
  readonly receivedBytes: number
  /** 0 while unknown. */
  readonly totalBytes: number
  /** `ended` comes once, and says `completed` only when the whole file lies at its path. */
  readonly events: EventSource<{ progress: []; ended: [ending: DownloadEnding] }>
  cancel(): void
}

/** The signal aborts when the question has lost its point: its document or its guest has gone, or a debugger answered. */
type Ask<Question, Answer> = (question: Question, guest: Guest, signal: AbortSignal) => Answer | Promise<Answer>

/** What the guests of a partition may do. A rule that throws or rejects has refused. */
export interface GuestRules {
  /** For a document from the network, in any frame and whoever began it. Refused, the old one stays. Allowed unless given. */
  allowNavigation?(navigation: GuestNavigation, guest: Guest): boolean
  /** For each HTTP request of a guest, its frames and its workers, but not for web sockets. Allowed unless given. */
  allowRequest?(request: GuestRequest, guest: Guest): boolean
  /** A refused pop-up sends no request. Refused unless given. */
  allowPopup?(request: PopupRequest, opener: Guest): boolean
  /** The page has unsaved work and is about to be left or closed. Allowed unless given. */
  allowLeaving?: Ask<{ closing: boolean }, boolean>
  /** Nothing is remembered. Refused unless given. */
  allowPermission?: Ask<PermissionQuestion, boolean>
  /** For HTTP authentication. No answer calls it off. */
  answerLogin?: Ask<LoginQuestion, { username: string; password: string } | undefined>
  /** The page is frozen meanwhile. Unless given, the shell asks the user in a box over the guest. */
  answerDialog?: Ask<DialogQuestion, DialogAnswer>
  /** Returns the file's path, or nothing to cancel. The download runs meanwhile, and may outlive its guest. */
  placeDownload?(download: GuestDownload, guest: Guest): string | undefined | Promise<string | undefined>
}

export interface SiteRequest extends PageRequest {
  /** With names in lower case. */
  headers: Record<string, string>
  resourceType: ResourceType
}

export interface SiteResponse extends Omit<PageResponse, 'type'> {
  headers?: Record<string, string>
}

/** Addresses such as `preview://<host>/index.html` that the application answers itself, and only for one partition. */
export interface ServedSite {
  scheme: string
  handler(request: SiteRequest): SiteResponse | Promise<SiteResponse>
}

export interface PartitionOptions extends GuestRules {
  name: string
  /** Keeps cookies and storage on the disk, under its name. Otherwise they are in memory, and nothing is cached. */
  lasting: boolean
  /**
   * Holds for every document, beside those that its server sends. Only for sites of the application's own: Chromium then
   * spoils headers that aren't ASCII, also cookies, or leaves the policy out.
   */
  contentPolicy?: string
  /** Leaves frames blank whose document stands in a `data:` address, which the rules never see. */
  blanksDataFrames?: boolean
  /** Runs among the page's scripts in every frame, ahead of them. Only a pop-up's first document may be quicker. */
  preload?: string
  shortcuts?: readonly Shortcut[]
  site?: ServedSite
}

/** Guests that share cookies, storage and rules, apart from the window and from every other partition. */
export interface Partition {
  /** Hidden, at `about:blank`. Throws while the window has no page. */
  createGuest(): Guest
  /** Forgets cookies, storage, service workers and the cache, of one origin or of all. It needs the window's page. */
  clear(origin?: string): Promise<void>
  /** Closes its guests and cancels their downloads. One that isn't lasting is cleared. */
  close(): Promise<void>
}

export interface Guests {
  openPartition(options: PartitionOptions): Promise<Partition>
  /** What shows the guests: Chromium's version number, and the name under which web sites know it. */
  engine(): Promise<{ version: string; userAgent: string }>
}
