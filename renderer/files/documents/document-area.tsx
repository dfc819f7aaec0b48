/*
 * Lays out the document pane: the tab strip, below it one of the Office prompt, the active
 * document or an empty state, and then the state of the running read. It renders from the document
 * store and sends clicks back to the document, editing and command stores. Hiding the pane only
 * sets an attribute, so its elements stay mounted, and children and scroll memory are told through
 * the visibility flags.
 */
import { type MouseEvent, type ReactNode, useEffect, useRef } from 'react'
import { fileWorkspaceClasses, OpenFileTabs, useStore, useWheelToHorizontalScroll } from '../../base/index.ts'
import { OfficeComponentPrompt } from '../../components/index.ts'
import { Button, EmptyState, type OpenWebLink } from '../../ui/index.ts'
import { menuPoint } from '../commands/menu-point.ts'
import type { FileWorkbenchStore } from '../file-workbench-store.ts'
import { type DocumentStore, selectActiveTab } from './document-store.ts'
import { DocumentView } from './document-view.tsx'
import { useScrollMemory } from './use-scroll-memory.ts'

interface DocumentAreaProps {
  files: FileWorkbenchStore
  root: string
  /**
   * Hides this pane alone. The document counts as visible only if the workbench is visible and
   * this is false.
   */
  hidden: boolean
  /** The workbench as a whole. */
  visible: boolean
  explorerCollapsed: boolean
  onWebLink: OpenWebLink
  children: ReactNode
}

export function DocumentArea(props: DocumentAreaProps) {
  const { files, hidden } = props
  const { documents, editing, commands } = files
  const state = useStore(documents)
  const tab = selectActiveTab(state)
  const { officePrompt } = state
  const area = useRef<HTMLElement>(null)
  const strip = useWheelToHorizontalScroll()
  useScrollMemory(documents, area, props.visible && !hidden)

  // A new tab lands at the end of the strip, which a narrow pane cuts off.
  useEffect(() => {
    // A hidden strip has no layout to scroll, so the effect depends on hidden too and runs again
    // when the pane returns.
    if (!state.activePath || hidden) return
    // Picks the strip's child that contains the current tab. With "nearest", nothing moves
    // vertically if it is already in view.
    area.current?.querySelector('.vrd-file-tabs > :has([aria-current])')?.scrollIntoView({ block: 'nearest' })
  }, [state.activePath, hidden])

  function openMenu(event: MouseEvent, path: string) {
    event.preventDefault()
    // Opened by keyboard, the event has no pointer position and the tab's corner is used: a tab at
    // left 100 and top 40 with height 30 gives x 112 and y 64.
    commands.openMenu({ of: 'tab', path, ...menuPoint(event, event.currentTarget) })
  }

  // The Office prompt goes before the active tab, which stays open behind it and shows again once
  // the prompt is dismissed. The key on the path gives each document a view of its own, so no
  // local state passes from one file to the next.
  return (
    <section ref={area} className={fileWorkspaceClasses.document} aria-label="文件内容" hidden={hidden}>
      <OpenFileTabs
        documents={state.tabs.map(({ attachment, ...shown }) => ({ ...shown, attachment: Boolean(attachment) }))}
        active={state.activePath}
        scrollRef={strip}
        onScroll={() => commands.closeMenu('tab')}
        onSelect={path => documents.selectTab(path)}
        onClose={path => editing.closeTab(path)}
        onContextMenu={openMenu}
        onCollapse={() => documents.collapsePreview()}
      />
      {officePrompt ? (
        <OfficeComponentPrompt
          name={officePrompt.name}
          onOpen={() => documents.retryLoad()}
          onDismiss={() => documents.cancelLoad()}
          onExternal={
            officePrompt.isAttachment ? undefined : () => commands.handToSystem('external', officePrompt.path)
          }
        />
      ) : tab ? (
        <DocumentView
          key={tab.path}
          files={files}
          tab={tab}
          root={props.root}
          visible={props.visible && !hidden}
          onWebLink={props.onWebLink}
        />
      ) : (
        <EmptyState
          className="vrd-file-empty"
          icon="FolderOpen"
          heading={props.explorerCollapsed ? '展开左侧文件目录以选择文件' : '从本地目录树选择文件'}
        >
          <small>单击预览 · 双击固定 · ⌘/Ctrl + S 保存</small>
        </EmptyState>
      )}
      <LoadStatus documents={documents} />
      {props.children}
    </section>
  )
}

/**
 * Reports a read that is running or has failed. Cancel is offered in both cases and retry only
 * after a failure. It never shows beside the Office prompt, because the store sets that prompt
 * together with the idle phase.
 */
function LoadStatus({ documents }: { documents: DocumentStore }) {
  const { phase, serial, openError } = useStore(documents)
  if (phase === 'idle' || phase === 'ready') return null
  return (
    <div
      className="vrd-file-load-status"
      role="status"
      aria-label="正在加载文件"
      data-load-phase={phase}
      data-load-serial={serial}
    >
      <span>{phase === 'loading' ? '正在加载文件…' : openError}</span>
      <Button variant="ghost" size="sm" onClick={() => documents.cancelLoad()}>
        取消加载
      </Button>
      {phase !== 'loading' && (
        <Button size="sm" onClick={() => documents.retryLoad()}>
          重试加载
        </Button>
      )}
    </div>
  )
}
