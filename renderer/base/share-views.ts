import { type ComponentType, createContext, use } from 'react'
import type {
  AnswerSelection,
  FileShareTarget,
  LibraryObject,
  ShareMode,
  ShareRecipient,
} from '../../common/sharing/index.ts'

export interface MessagesToForward {
  /** Of a direct conversation or of a group. */
  threadId: string
  messageIds: string[]
  mode: ShareMode
}

/** The first that is present counts: `library`, `direct`, `files`, else the session. */
export interface ShareSubject {
  library?: LibraryObject[]
  direct?: MessagesToForward
  files?: FileShareTarget
  sessionId?: string
  cloudComputerId?: string
  answer?: AnswerSelection
  /** Opens on the records of earlier shares instead. */
  history?: boolean
}

export interface ShareDialogProps extends ShareSubject {
  onClose: () => void
}

export interface ReceivedShareCardProps {
  deliveryId: string
  title: string
  onOpen: () => void
}

export interface ShareViewerProps {
  deliveryId: string
  canRevoke: boolean
  onClose: () => void
}

export interface ShareOutboxCardProps {
  kind: ShareRecipient['kind']
  targetId: string
  /** Those that the conversation shows. */
  messageIds: readonly string[]
  /** Puts the messages into the conversation. It fails while they can't be found yet. */
  onConfirmed?: (messageIds: string[], signal: AbortSignal) => Promise<void>
}

export interface ShareViews {
  ShareDialog: ComponentType<ShareDialogProps>
  ReceivedShareCard: ComponentType<ReceivedShareCardProps>
  ShareViewer: ComponentType<ShareViewerProps>
  ShareOutboxCard: ComponentType<ShareOutboxCardProps>
}

const Nothing = () => null

/** Sharing builds on the messenger, and the messenger and the drive show its views. So the shell hands them in. */
export const ShareViewsContext = createContext<ShareViews>({
  ShareDialog: Nothing,
  ReceivedShareCard: Nothing,
  ShareViewer: Nothing,
  ShareOutboxCard: Nothing,
})

export const useShareViews = (): ShareViews => use(ShareViewsContext)
