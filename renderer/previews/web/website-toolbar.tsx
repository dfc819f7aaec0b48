/*
 * Draws the buttons and the address field above a website preview. It keeps no state of its own:
 * page, address and stopped come from the store, and clicks and typing go back as calls to it. So
 * the field shows what is typed until the store puts the address of a page that has moved in its
 * place.
 */
import type { FormEvent } from 'react'
import { useStore } from '../../base/index.ts'
import { Icon, IconButton, Input, keepComposingEnter } from '../../ui/index.ts'
import type { WebPreviewStore } from './web-preview-store.ts'

export function WebsiteToolbar({ store }: { store: WebPreviewStore }) {
  const { page, address, stopped } = useStore(store)
  // Stopping leaves the last page in the store. Without this, back and forward could stay enabled
  // and the loading sign could go on spinning.
  const live = stopped ? undefined : page

  function submit(event: FormEvent) {
    // Otherwise the browser would submit the form itself and navigate the window.
    event.preventDefault()
    store.submitAddress()
  }

  return (
    <div className="vrd-bar vrd-browser-toolbar">
      <IconButton icon="ArrowLeft" label="后退" disabled={!live?.back} onClick={() => store.go('back')} />
      <IconButton icon="ArrowRight" label="前进" disabled={!live?.forward} onClick={() => store.go('forward')} />
      <IconButton icon="RefreshCw" label="刷新预览" onClick={() => store.reload()} />
      <IconButton icon="X" label="停止页面" disabled={stopped} onClick={() => store.stop()} />
      <form data-slot="search-input" onSubmit={submit}>
        <Input
          variant="embedded"
          aria-label="网址"
          placeholder="输入网址"
          autoComplete="off"
          spellCheck={false}
          value={address}
          onChange={event => store.typeAddress(event.target.value)}
          onKeyDown={keepComposingEnter}
        />
        <IconButton type="submit" icon="ArrowRight" label="打开网址" />
      </form>
      {live?.loading && (
        <span role="status" aria-label="正在加载网页">
          <Icon name="LoaderCircle" spin />
        </span>
      )}
    </div>
  )
}
