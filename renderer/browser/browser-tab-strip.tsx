/*
 * Draws the task's tabs in a strip that the wheel scrolls sideways, with a button for a new tab at
 * the end. Clicks change nothing here: they send activate, close or create to the store, and the
 * strip follows when the task's state comes back. Tabs are memoized, so a state that changes one
 * tab needn't render the others.
 */
import { memo, useEffect, useRef } from 'react'
import type { BrowserTabState } from '../../common/browser/index.ts'
import { useStore, useWheelToHorizontalScroll } from '../base/index.ts'
import { CloseButton, Icon, IconButton } from '../ui/index.ts'
import type { BrowserChromeStore } from './browser-chrome-store.ts'

export function BrowserTabStrip({ store }: { store: BrowserChromeStore }) {
  // Without a task there is nothing to list, and the button for a new tab is disabled.
  const task = useStore(store, ({ task }) => task && { tabs: task.tabs, activeId: task.activeId })
  const strip = useWheelToHorizontalScroll<HTMLDivElement>()
  return (
    <div className="vrd-file-tabs-bar vrd-browser-tabs">
      <div ref={strip} className="vrd-file-tabs">
        {/* A tab list may hold nothing but tabs, so it adopts them from between their close buttons. */}
        <span role="tablist" aria-label="网页标签" aria-owns={task?.tabs.map(elementIdOf).join(' ')} />
        {task?.tabs.map(tab => (
          <Tab key={tab.id} store={store} {...shownOf(tab)} isActive={tab.id === task.activeId} />
        ))}
      </div>
      <IconButton label="新建网页标签" icon="Plus" disabled={!task} onClick={() => store.send({ kind: 'create' })} />
    </div>
  )
}

/**
 * The tablist's aria-owns and each tab's button must both take their id from here, or the list
 * would point at elements that don't exist.
 */
const elementIdOf = ({ id }: { id: string }) => `vrd-browser-tab-${id}`
/**
 * Only what Tab displays or sends is picked, so a change of zoom or history alone leaves its props
 * equal. A field that Tab is to show must be added here first.
 */
const shownOf = ({ id, kind, title, url, loading }: BrowserTabState) => ({ id, kind, title, url, loading })

interface TabProps extends ReturnType<typeof shownOf> {
  store: BrowserChromeStore
  isActive: boolean
}

/** Every state brings all tabs anew, so it takes plain values. */
const Tab = memo(function Tab({ store, isActive, ...tab }: TabProps) {
  const { id: tabId, title, url, loading } = tab
  const element = useRef<HTMLDivElement>(null)
  // Runs on mount and when the tab gains or loses activity, not on a new title or loading state,
  // so it doesn't undo the user's own scrolling. With nearest, a tab that is fully in view doesn't
  // move the strip.
  useEffect(() => {
    if (isActive) element.current?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  }, [isActive])

  return (
    <div ref={element}>
      <button
        type="button"
        role="tab"
        id={elementIdOf(tab)}
        aria-selected={isActive}
        aria-current={isActive ? 'page' : undefined}
        title={`${title}\n${url}`}
        onClick={() => store.send({ kind: 'activate', tabId })}
      >
        {loading ? (
          <Icon name="LoaderCircle" size={14} tone="brand" spin />
        ) : (
          <Icon name={tab.kind === 'start' ? 'House' : 'Globe'} size={14} />
        )}
        <span className="vrd-file-tab-name">{title}</span>
      </button>
      <CloseButton label={`关闭网页 ${title}`} iconSize={14} onClick={() => store.send({ kind: 'close', tabId })} />
    </div>
  )
})
