import { useState } from 'react'
import type { LocalPreviewState } from '../../../common/files/index.ts'
import { Button, IconButton, Input } from '../../ui/index.ts'

interface WebsiteToolbarProps {
  url: string
  /** Absent while the page opens, and once it is stopped. */
  page?: LocalPreviewState
  stopped: boolean
  onStep: (direction: 'back' | 'forward') => void
  onReload: () => void
  onStop: () => void
  onAddress: (text: string) => void
}

export function WebsiteToolbar({ url, page, stopped, onStep, onReload, onStop, onAddress }: WebsiteToolbarProps) {
  const shownUrl = page?.url || url
  const [typed, setTyped] = useState<{ over: string; text: string }>()
  const text = typed?.over === shownUrl ? typed.text : shownUrl
  return (
    <div className="vrd-bar vrd-browser-toolbar">
      <IconButton icon="ArrowLeft" label="后退" disabled={!page?.back} onClick={() => onStep('back')} />
      <IconButton icon="ArrowRight" label="前进" disabled={!page?.forward} onClick={() => onStep('forward')} />
      <IconButton icon="RefreshCw" label="刷新预览" onClick={onReload} />
      <IconButton icon="X" label="停止页面" disabled={stopped} onClick={onStop} />
      <form action={() => (text.trim() ? onAddress(text.trim()) : undefined)}>
        <Input
          aria-label="网址"
          placeholder="输入网址"
          value={text}
          onChange={event => setTyped({ over: shownUrl, text: event.target.value })}
        />
        <Button type="submit">打开网址</Button>
      </form>
      {page?.loading && <span role="status" aria-label="正在加载网页" className="vrd-ui-button-spinner" />}
    </div>
  )
}
