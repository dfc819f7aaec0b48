/*
 * Draws the overflow menu for one tool result and turns each choice into a callback or a store
 * action. ResultMenu handles the message as a whole, while FileItems joins in just for entries
 * that stand for a file. Downloads, drive saves, name copies and pin changes all pass through the
 * store's act, which reports failures in the store's error. The acting flag is read from that
 * shared store, so one running action disables the guarded items in the menus of other rows too.
 */
import type { ConversationRef } from '../../../../common/account/index.ts'
import { askDesktop, useStore } from '../../../base/index.ts'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
  IconButton,
} from '../../../ui/index.ts'
import { downloadCollaborationFile, saveEntryToDrive } from '../../content/file-transfers.ts'
import type { CollaborationFileEntry } from '../../history/file-entries.ts'
import type { ConversationToolEntry } from '../../service/tool-pages.ts'
import { fileFromToolEntry, standsForFile } from './tool-entries.ts'
import type { ToolResultStore } from './tool-result-store.ts'

export interface ResultRowProps {
  conversation: ConversationRef
  store: ToolResultStore
  entry: ConversationToolEntry
  onLocate: () => void
  onPreview: (file: CollaborationFileEntry) => void
  onForward?: (messageId: string) => void
}

export function ResultMenu({ offersLocate, ...props }: ResultRowProps & { offersLocate?: boolean }) {
  const { store, entry, onLocate, onForward } = props
  const { available, pin } = entry
  const acting = useStore(store, state => state.acting)
  // A pinned message can be unpinned unless can_unpin is exactly false, so a missing flag permits
  // it even when the message is unavailable. An unpinned message has to be available before it can
  // be pinned.
  const canToggle = pin?.pinned ? pin.can_unpin !== false : available
  return (
    <DropdownMenu>
      <DropdownMenuTrigger render={<IconButton icon="Ellipsis" label="更多消息操作" />} />
      <DropdownMenuContent align="end">
        {offersLocate && available && <DropdownMenuItem onClick={onLocate}>定位消息</DropdownMenuItem>}
        {standsForFile(entry) && <FileItems {...props} acting={acting} />}
        {available && onForward && (
          <DropdownMenuItem onClick={() => onForward(entry.message_id)}>转发</DropdownMenuItem>
        )}
        <DropdownMenuItem disabled={acting || !canToggle} onClick={() => store.togglePin(entry)}>
          {pin?.pinned ? '取消 Pin' : 'Pin 所属消息'}
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

function FileItems({ conversation, store, entry, acting, onPreview }: ResultRowProps & { acting: boolean }) {
  const file = fileFromToolEntry(entry)

  async function copyName(): Promise<void> {
    // A failed copy comes back as an answer with ok false, not as a rejection. It has to be thrown
    // here, because store.act learns of a failure only through a rejected promise.
    const answer = await askDesktop(() => window.desktop.copyText(file.file_name ?? ''))
    if (!answer.ok) throw new Error(answer.message)
  }

  return (
    <>
      <DropdownMenuItem onClick={() => onPreview(file)}>打开／预览</DropdownMenuItem>
      <DropdownMenuItem disabled={acting} onClick={() => store.act(() => downloadCollaborationFile(file))}>
        保存到本地
      </DropdownMenuItem>
      <DropdownMenuItem
        disabled={acting || !file.save_path}
        onClick={() => store.act(() => saveEntryToDrive(conversation, file))}
      >
        保存到云盘
      </DropdownMenuItem>
      <DropdownMenuItem onClick={() => store.act(copyName)}>复制文件名</DropdownMenuItem>
    </>
  )
}
