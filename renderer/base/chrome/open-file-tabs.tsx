/*
 * Draws the row of open files, with a button to select and one to close each. It keeps no state:
 * the host passes the documents and the active path, and hears of clicks through callbacks that
 * name a tab by its path. The path is also the React key, so it must be unique among the
 * documents.
 */
import type { MouseEvent, Ref, UIEventHandler } from 'react'
import { withoutDirectionMarks } from '../../../lib/pure/text/without-direction-marks.ts'
import { CloseButton, IconButton } from '../../ui/index.ts'
import { FileTypeIcon } from './file-icons.tsx'
import './chrome.css'

export interface OpenFileTab {
  path: string
  name: string
  dirty?: boolean
  /** False for a preview, which the next preview replaces. */
  fixed?: boolean
  /** A conversation's attachment, whose path means nothing to the user. */
  attachment?: boolean
}

interface TabActions {
  onSelect: (path: string) => void
  onClose: (path: string) => void
  onContextMenu?: (event: MouseEvent, path: string) => void
}

interface OpenFileTabsProps extends TabActions {
  documents: readonly OpenFileTab[]
  /** A path. */
  active: string | undefined
  /**
   * Without it there is no button to fold the preview away.
   */
  onCollapse?: () => void
  scrollRef?: Ref<HTMLElement>
  onScroll?: UIEventHandler
}

/**
 * The remaining props are the tab actions, handed to each tab unchanged.
 */
export function OpenFileTabs({ documents, active, onCollapse, scrollRef, onScroll, ...actions }: OpenFileTabsProps) {
  return (
    <div className="vrd-file-tabs-bar">
      <nav ref={scrollRef} className="vrd-file-tabs" aria-label="打开的文件" onScroll={onScroll}>
        {documents.map(tab => (
          <Tab key={tab.path} tab={tab} current={tab.path === active} {...actions} />
        ))}
      </nav>
      {onCollapse && <IconButton label="收起文件预览" icon="ChevronLeft" onClick={() => onCollapse()} />}
    </div>
  )
}

/**
 * Only an explicit `fixed: false` marks a preview; a tab that leaves it out counts as fixed.
 * Direction marks are taken out of the visible name alone, while the tooltip and the close label
 * keep the name or path as it came.
 */
function Tab({ tab, current, onSelect, onClose, onContextMenu }: TabActions & { tab: OpenFileTab; current: boolean }) {
  const { path, name } = tab
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only hears what its two buttons get.
    <div data-preview={tab.fixed === false ? '' : undefined} onContextMenu={event => onContextMenu?.(event, path)}>
      <button
        type="button"
        title={tab.attachment ? name : path}
        aria-current={current ? 'page' : undefined}
        onClick={() => onSelect(path)}
      >
        <FileTypeIcon kind="file" name={name} />
        <span className="vrd-file-tab-name">{withoutDirectionMarks(name)}</span>
        {tab.dirty && <span className="vrd-dot" role="img" aria-label="未保存" title="未保存" />}
        {current && <span className="vrd-visually-hidden">（当前文件）</span>}
      </button>
      <CloseButton label={`关闭 ${name}`} iconSize={14} onClick={() => onClose(path)} />
    </div>
  )
}
