/*
 * Supplies the sidebar's outer parts: the frame drawn into a host element elsewhere in the page,
 * the search box and the recycle bin button. The search text belongs to the caller, which gets
 * each change through `onChange` and takes the box away on `onClose`.
 */
import type { KeyboardEvent, ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { CloseButton, Icon, isComposing, RowButton, SearchInput } from '../../ui/index.ts'
import './sidebar.css'

/** Draws a sidebar into the rail's slot. */
export function SidebarFrame({ host, children }: { host: Element; children: ReactNode }) {
  // Through the portal, React events still bubble to the component that renders the frame, not to
  // the host's React parents.
  return createPortal(
    <aside className="vrd-project-sidebar" aria-label="项目与会话">
      {children}
    </aside>,
    host,
  )
}

interface ProjectSearchBoxProps {
  label: string
  placeholder: string
  value: string
  closeLabel: string
  onChange: (value: string) => void
  onClose: () => void
}

export function ProjectSearchBox({ label, placeholder, value, closeLabel, onChange, onClose }: ProjectSearchBoxProps) {
  function closeOnEscape(event: KeyboardEvent) {
    // During input method composition Escape belongs to the composition, so it must not close the
    // search.
    if (event.key !== 'Escape' || isComposing(event.nativeEvent)) return
    event.preventDefault()
    // Keeps the same key press from also reaching handlers further out.
    event.stopPropagation()
    onClose()
  }

  return (
    <SearchInput
      autoFocus
      type="text"
      className="vrd-project-search"
      aria-label={label}
      placeholder={placeholder}
      maxLength={200}
      value={value}
      onChange={event => onChange(event.target.value)}
      onKeyDown={closeOnEscape}
    >
      <CloseButton label={closeLabel} title="关闭搜索" iconSize={14} onClick={onClose} />
    </SearchInput>
  )
}

export function RecycleBinToggle({ active = false, onOpen }: { active?: boolean; onOpen: () => void }) {
  return (
    <RowButton className="vrd-recycle-toggle" mark={<Icon name="Trash2" />} aria-pressed={active} onClick={onOpen}>
      回收站
    </RowButton>
  )
}
