/*
 * Draws the actions of one conversation as a menu at a given point: pin or unpin, and mark as
 * unread. It keeps no state, so the caller decides which conversation is meant, whether it is
 * pinned, and when the menu goes away.
 */
import { type Point, PointMenu, PointMenuItem } from '../../../base/index.ts'
import { useMessages } from '../../../i18n/index.ts'

/**
 * The point places the menu, and `trigger` is the element it is anchored to.
 */
export interface ConversationMenuRequest extends Point {
  id: string
  trigger: HTMLElement
}

interface ConversationMenuProps {
  menu: ConversationMenuRequest
  pinned: boolean
  disabled: boolean
  close: () => void
  onPin: () => void
  onUnread: () => void
}

export function ConversationMenu({ menu, pinned, disabled, close, onPin, onUnread }: ConversationMenuProps) {
  const { translate } = useMessages('collaboration')
  return (
    <PointMenu label={translate('direct.conversationActions')} at={menu} anchor={menu.trigger} onClose={close}>
      <PointMenuItem disabled={disabled} onClick={onPin}>
        {translate(pinned ? 'group.unpin' : 'direct.pin')}
      </PointMenuItem>
      <PointMenuItem disabled={disabled} onClick={onUnread}>
        {translate('direct.markUnread')}
      </PointMenuItem>
    </PointMenu>
  )
}
