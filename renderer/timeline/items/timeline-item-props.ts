import type { DisplayItem, InspectedImage } from '../../../common/conversation/index.ts'
import type { OpenFile, OpenWebLink } from '../../ui/index.ts'

export interface TimelineItemProps {
  item: DisplayItem
  /** The item's turn is running, and the item isn't completed. */
  streaming?: boolean
  /** Stands with a user message that isn't confirmed yet. */
  userStatus?: string
  /** What the host remembers. Absent until the user has opened or closed the item. */
  expanded?: boolean
  onExpanded?: (expanded: boolean) => void
  onFile?: OpenFile
  onWebLink?: OpenWebLink
  /** Loads the picture of an `imageView` item. */
  onInspectImage?: () => Promise<InspectedImage>
  onAttachment?: (attachmentId: string) => void
}
