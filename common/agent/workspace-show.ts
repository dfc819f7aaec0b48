export const workspaceViews = ['chat', 'files', 'web', 'apps', 'sandbox'] as const
export type WorkspaceView = (typeof workspaceViews)[number]

/** The agent asks the window to bring a part of a task's workspace into view. */
export interface WorkspaceShowRequest {
  requestId: string
  taskId: string
  view: WorkspaceView
  /** The file to preview; only with the view `files`. */
  path?: string
  /** Milliseconds since the epoch. A later reply is dropped. */
  expiresAt: number
}

export interface WorkspaceShowReply extends WorkspaceShowRequest {
  view_visible: boolean
  /** Only when the request had a path. */
  file_status?: 'previewed' | 'failed'
  error?:
    | 'USER_NAVIGATION'
    | 'UI_NOT_VISIBLE'
    | 'USER_NAVIGATION_REQUIRED'
    | 'BROWSER_TOOLS_DISABLED'
    | 'PREVIEW_FAILED'
}
