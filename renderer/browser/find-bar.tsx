/*
 * Searches the text of one tab's page and steps through the matches. Each edit sends a find
 * command through the store, and the counts come back in the task's state. The tab is fixed by the
 * props, so commands go to the tab that the bar was opened for.
 */
import { type KeyboardEvent, useState } from 'react'
import { useStore } from '../base/index.ts'
import { CloseButton, IconButton, isComposing, isEnter, SearchInput } from '../ui/index.ts'
import type { BrowserChromeStore } from './browser-chrome-store.ts'

interface FindBarProps {
  store: BrowserChromeStore
  tabId: string
  onClose: () => void
}

export function FindBar({ store, tabId, onClose }: FindBarProps) {
  const [text, setText] = useState('')
  // An empty field shows 0/0, even if the task still holds the counts of an earlier search.
  const found = useStore(store, ({ task }) => (text ? task?.find : undefined))
  // A step repeats the current text with next set, which tells it from a new search.
  const step = (forward: boolean) => store.send({ kind: 'find', tabId, text, next: true, forward })

  function search(newText: string) {
    setText(newText)
    void store.send({ kind: 'find', tabId, text: newText })
  }

  // Sends the empty text before the bar goes, to end the search.
  function close() {
    search('')
    onClose()
  }

  function onKeyDown(event: KeyboardEvent) {
    if (isEnter(event)) void step(!event.shiftKey)
    else if (event.key === 'Escape' && !isComposing(event.nativeEvent)) close()
  }

  return (
    <div className="vrd-bar vrd-browser-find">
      <SearchInput
        autoFocus
        aria-label="页内查找"
        value={text}
        onChange={event => search(event.target.value)}
        onKeyDown={onKeyDown}
      />
      <output>
        {found?.activeMatchOrdinal ?? 0}/{found?.matches ?? 0}
      </output>
      <IconButton label="上一个匹配" icon="ArrowUp" onClick={() => step(false)} />
      <IconButton label="下一个匹配" icon="ArrowDown" onClick={() => step(true)} />
      <CloseButton label="关闭查找" onClick={close} />
    </div>
  )
}
