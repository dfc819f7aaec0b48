import type {
  SelectionEntry,
  ShareDraft,
  ShareDuration,
  ShareLimits,
  ShareMode,
  SharePermissions,
  ShareReceipt,
  ShareSource,
} from '../../../common/sharing/index.ts'
import type { NamedRecipient } from './recipients.ts'

/** What the service and the opener allow for this source. */
export interface ShareOffer {
  /** Why nothing can be sent. */
  unavailableReason?: string
  /** The first is preselected. */
  modes: readonly ShareMode[]
  initialSelectionIds?: readonly string[]
  permissionsAvailable?: SharePermissions
  attachmentAvailable?: boolean
  permanentAvailable?: boolean
}

export interface SharePickerProps extends ShareOffer {
  accountRevision: string
  source: ShareSource
  recipients: readonly NamedRecipient[]
  recentRecipients?: readonly NamedRecipient[]
  limits?: ShareLimits
  /** Stores the draft for sending in the background. It is preferred to `onSubmit`. */
  onEnqueue?: (draft: ShareDraft) => Promise<{ id: string }>
  onSubmit?: (draft: ShareDraft, signal: AbortSignal) => Promise<ShareReceipt>
  onCancelSending?: () => void
  onOpenJobs?: () => void
  onClose: () => void
}

export interface ShareOptions {
  title: string
  note: string
  mode: ShareMode
  duration: ShareDuration
  permissions?: SharePermissions
}

export interface PickerState extends ShareOptions {
  inputs: SharePickerProps
  /** The source's revision when the picker opened. */
  seenRevision: string
  selection: readonly SelectionEntry[]
  /** In the order in which they were chosen. */
  recipientKeys: readonly string[]
  unavailableRemoved: boolean
  /** A picker submits once: after an unconfirmed try only the records can tell what has happened. */
  phase: 'choosing' | 'submitting' | 'unconfirmed'
  message: string
}
