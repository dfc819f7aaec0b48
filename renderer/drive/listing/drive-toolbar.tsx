/*
 * Draws the two bars above the file list: the path with the used space, and the buttons for
 * uploading, creating, moving and refreshing. Path, usage and ticked nodes come from the page's
 * listing store, and the locks come from usePageStatus(). Clicks are passed to the page, its
 * commands or its listing, so the toolbar keeps no state of its own.
 */
import type { DriveUsage } from '../../../common/drive/index.ts'
import { useStore } from '../../base/index.ts'
import {
  Button,
  CloseButton,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
  Icon,
  IconButton,
  type IconName,
} from '../../ui/index.ts'
import { Breadcrumb } from '../nodes/breadcrumb.tsx'
import { rootNames } from '../nodes/drive-path.ts'
import { formatCompactBytes } from '../nodes/node-labels.ts'
import { mayEdit } from '../nodes/rights.ts'
import type { DrivePageStore } from '../page/drive-page-store.ts'
import { useMenuWhileActive } from '../page/use-menu-while-active.ts'
import { usePageStatus } from '../page/use-page-status.ts'
import { selectPath, selectTickedNodes } from './listing-store.ts'

export function DriveToolbar({ page }: { page: DrivePageStore }) {
  const { scope, recycled, busy, blocked, writeBlocked } = usePageStatus(page)
  const path = useStore(page.listing, selectPath)
  const usage = useStore(page.listing, state => state.usage)
  const loading = useStore(page.listing, state => state.loading)
  // Nothing can be uploaded or created in the recycle bin, even when writing is otherwise
  // possible. Both the upload menu and the folder button follow this.
  const uploadDisabled = writeBlocked || recycled
  return (
    <>
      <header className="vrd-bar">
        <Breadcrumb
          label="云盘目录"
          rootName={rootNames[scope]}
          path={path}
          ending={recycled ? '回收站' : undefined}
          disabled={busy}
          onChoose={chosen => page.navigate(chosen)}
        />
        <span className="vrd-spacer" />
        <Usage usage={usage} loading={loading} />
      </header>
      <div className="vrd-tools" role="toolbar" aria-label="云盘操作">
        <UploadMenu page={page} disabled={uploadDisabled} />
        <Tool
          label="新建文件夹"
          icon="FolderPlus"
          variant="secondary"
          disabled={uploadDisabled}
          onClick={() => page.showDialog({ kind: 'name' })}
        />
        <Tool label="传输任务" icon="History" variant="ghost" onClick={() => page.showTransfers({})} />
        <span className="vrd-spacer" />
        <Selection page={page} />
        <IconButton label="刷新文件列表" title="刷新" disabled={blocked} onClick={() => page.refresh()}>
          <Icon name="RefreshCw" spin={loading} />
        </IconButton>
      </div>
    </>
  )
}

function Usage({ usage, loading }: { usage?: DriveUsage; loading: boolean }) {
  // Missing usage counts as zero for the bar. The label below tells the two apart and doesn't
  // claim zero bytes.
  const { stored_bytes = 0, reserved_bytes = 0, limit_bytes = 0 } = usage ?? {}
  const unknown = loading ? '正在读取…' : '—'
  // Known figures stay visible during a refresh. The words for loading appear just when there are
  // none yet.
  const label = usage ? `${formatCompactBytes(stored_bytes)} / ${formatCompactBytes(limit_bytes)}` : unknown
  const reserved = reserved_bytes > 0 ? `上传中 ${formatCompactBytes(reserved_bytes)}` : ''
  // Running uploads count as used. With 60 stored, 20 reserved and a limit of 100 the bar stands
  // at 80, and with 90 and 30 it is held at 100. Without a limit it stays at 0, which also avoids
  // a division by zero.
  const percent = limit_bytes ? Math.min(100, (100 * (stored_bytes + reserved_bytes)) / limit_bytes) : 0
  // The filter drops the reserved part when nothing is being uploaded, so no separator is left
  // dangling.
  const title = [`已用空间 ${label}`, reserved].filter(Boolean).join(' · ')
  return (
    <fieldset className="vrd-drive-usage" aria-label="云盘已用空间" title={title}>
      <progress aria-label="空间使用率" max={100} value={percent} />
      {label}
      {reserved && <span role="status">{reserved}</span>}
    </fieldset>
  )
}

/**
 * The items are disabled as well as the trigger, since uploading may become impossible while the
 * menu is open.
 */
function UploadMenu({ page, disabled }: { page: DrivePageStore; disabled: boolean }) {
  return (
    <DropdownMenu {...useMenuWhileActive(page)}>
      <DropdownMenuTrigger
        render={<Button variant="primary" aria-label="上传" title="上传文件或文件夹" />}
        disabled={disabled}
      >
        <Icon name="Upload" />
        上传
        <Icon name="ChevronDown" size={14} />
      </DropdownMenuTrigger>
      <DropdownMenuContent aria-label="上传选项" align="start">
        <DropdownMenuItem disabled={disabled} onClick={() => page.commands.upload('upload')}>
          <Icon name="FilePlus" />
          上传文件
        </DropdownMenuItem>
        <DropdownMenuItem disabled={disabled} onClick={() => page.commands.upload('upload-folder')}>
          <Icon name="Folder" />
          上传文件夹
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

interface ToolProps {
  label: string
  icon: IconName
  variant: 'secondary' | 'ghost'
  /**
   * The button for the transfer tasks leaves this out, so it can be used while the page is busy.
   */
  disabled?: boolean
  onClick: () => void
}

/** In a narrow panel only its icon is left. */
function Tool({ label, icon, ...button }: ToolProps) {
  // The name is given as aria-label too, so the button keeps it when the visible text is hidden.
  return (
    <Button className="vrd-drive-tool" aria-label={label} title={label} {...button}>
      <Icon name={icon} />
      <span>{label}</span>
    </Button>
  )
}

/**
 * Moving takes the ticked nodes as one: a single node that may not be edited disables the button
 * for all of them. Clearing the ticks changes no file, so it waits for the busy state alone.
 */
function Selection({ page }: { page: DrivePageStore }) {
  const { scope, recycled, busy, blocked } = usePageStatus(page)
  const nodes = useStore(page.listing, selectTickedNodes)
  // Stands below the hooks, because React needs them to run in the same order on every render.
  if (nodes.length === 0) return null
  return (
    <div className="vrd-selection" role="toolbar" aria-label="所选文件操作">
      <b>已选 {nodes.length} 项</b>
      <Button
        variant="ghost"
        size="sm"
        className="vrd-drive-tool"
        title="移动到…"
        aria-label={`移动所选（${nodes.length}）`}
        disabled={blocked || recycled || !nodes.every(node => mayEdit(scope, node))}
        onClick={() => page.showDialog({ kind: 'move', nodes })}
      >
        <Icon name="Folder" size={14} />
        <span>移动到…</span>
      </Button>
      <CloseButton label="清除选择" iconSize={14} disabled={busy} onClick={() => page.listing.untickAll()} />
    </div>
  )
}
