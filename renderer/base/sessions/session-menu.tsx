/*
 * Offers the operations on one session behind an ellipsis button, for use inside a clickable row.
 * The items call the session operations from the context, which carry out the work and hold its
 * state; this code decides which items appear, which are disabled and what tooltip says why. While
 * a copy of the session runs, a status text stands beside the button.
 */
import type { MouseEvent } from 'react'
import { isBusyStatus } from '../../../common/workbench/index.ts'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
  IconButton,
} from '../../ui/index.ts'
import { useStore } from '../store/index.ts'
import { copyExplanation, type SessionOperations, type SessionOperationTarget } from './session-operations.ts'
import { useSessionOperations } from './session-operations-provider.tsx'
import './sessions.css'

interface SessionMenuProps extends SessionOperationTarget {
  /**
   * Without these callbacks the items for pinning and for dismissing a failure are left out.
   */
  extras?: { onPin: () => void; onDismissFailure: () => void }
}

type MenuProps = SessionMenuProps & { operations: SessionOperations }

/**
 * React passes clicks in the menu's content up through the component tree, even if the content is
 * rendered elsewhere in the page. Unstopped, choosing an item would also count as a click on the
 * row.
 */
const keepFromRow = (event: MouseEvent) => event.stopPropagation()

export function SessionMenu(props: SessionMenuProps) {
  const operations = useSessionOperations()
  // Outside the provider the operations are null, and no menu is drawn.
  return operations && <Menu {...props} operations={operations} />
}

function Menu(props: MenuProps) {
  const { operations, session } = props
  // Looked up by id in the shared state, so a copy that was started from another list shows here
  // too.
  const copying = useStore(operations, ({ pending }) => pending.includes(session.id))
  return (
    <>
      {copying && (
        <small role="status" className="vrd-session-copying">
          正在复制…
        </small>
      )}
      <DropdownMenu>
        <DropdownMenuTrigger
          onClick={keepFromRow}
          render={<IconButton icon="Ellipsis" label={`管理会话 ${session.name}`} title="更多" />}
        />
        <DropdownMenuContent align="end" onClick={keepFromRow}>
          <MenuItems {...props} copying={copying} />
        </DropdownMenuContent>
      </DropdownMenu>
    </>
  )
}

function MenuItems({ operations, projectId, session, extras, copying }: MenuProps & { copying: boolean }) {
  const target = { projectId, session }
  // A busy session can still be renamed, but not copied, archived, restored or deleted.
  const whyNotLeave = isBusyStatus(session.status) ? '请先停止当前任务' : undefined
  // The busy reason comes first: a draft that is running asks to be stopped, and an idle draft
  // says that it has no messages to copy.
  const whyNotCopy = whyNotLeave ?? (session.draft ? '暂无可复制的聊天记录' : undefined)
  const isInUse = copying || whyNotLeave !== undefined

  return (
    <>
      {extras && session.status === 'failed' && (
        <DropdownMenuItem onClick={extras.onDismissFailure}>标记为已处理</DropdownMenuItem>
      )}
      <DropdownMenuItem onClick={() => operations.rename(target)}>重命名</DropdownMenuItem>
      <DropdownMenuItem
        disabled={copying || whyNotCopy !== undefined}
        title={whyNotCopy ?? copyExplanation}
        onClick={() => operations.copy(target)}
      >
        {session.forkOperation ? '继续复制' : '复制会话'}
      </DropdownMenuItem>
      {extras && <DropdownMenuItem onClick={extras.onPin}>{session.pinned ? '取消置顶' : '置顶'}</DropdownMenuItem>}
      {!session.archived && <DropdownMenuSeparator />}
      <DropdownMenuItem disabled={isInUse} title={whyNotLeave} onClick={() => operations.archive(target)}>
        {session.archived ? '恢复会话' : '归档会话'}
      </DropdownMenuItem>
      {session.archived && (
        <>
          <DropdownMenuSeparator />
          <DropdownMenuItem variant="destructive" disabled={isInUse} onClick={() => operations.remove(target)}>
            彻底删除
          </DropdownMenuItem>
        </>
      )}
    </>
  )
}
