export type LocalPreviewTarget =
  | { kind: 'localHtml'; projectId: string; path: string; confirmedLargeFileStamp?: string }
  | { kind: 'website'; url: string }

/** In the window's page pixels. Without a width or a height the preview is hidden. */
export interface LocalPreviewBounds {
  x: number
  y: number
  width: number
  height: number
}

/** Each opening has an id of its own. */
export type LocalPreviewRequest = { id: string } & (
  | { kind: 'open'; target: LocalPreviewTarget; bounds: LocalPreviewBounds }
  | { kind: 'bounds'; bounds: LocalPreviewBounds }
  | { kind: 'close' | 'back' | 'forward' | 'stop' }
)

/** A file of the project that the page asked for and didn't get. */
export interface ResourceNotice {
  path: string
  kind: string
  status: number
  code: string
  reason: string
  summary: string
}

export interface LocalPreviewState {
  id: string
  /** Empty for a local page. */
  url: string
  title: string
  loading: boolean
  back: boolean
  forward: boolean
  error?: string
  /** The page asked to go there. The window opens it as a new preview. */
  target?: LocalPreviewTarget
  resourceFailures: ResourceNotice[]
  resourceFailuresTruncated: boolean
}
