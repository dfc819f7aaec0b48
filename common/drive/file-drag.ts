export interface ProjectDragSource {
  kind: 'project-file'
  projectId: string
  relativePath: string
}

export interface AttachmentDragSource {
  kind: 'collaboration-file'
  conversationKind: 'direct' | 'group'
  conversationId: string
  messageId: string
  /** Which attachment of a group's message; the first unless given. */
  fileRefIndex?: number
}

export type DragSource = ProjectDragSource | AttachmentDragSource

export interface PrepareDragRequest {
  source: DragSource
  /** The user has shown no interest in the file yet, so a large one isn't downloaded. */
  passive?: boolean
}

/** Lets the window start the drag of a prepared file without knowing its path. */
export interface DragTicket {
  ticket: string
  name: string
  expiresAt: number
}
