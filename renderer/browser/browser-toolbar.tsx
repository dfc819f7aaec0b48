/*
 * Lays out the buttons for navigation, downloads and further actions around the address form. What
 * is enabled follows from the active tab and from whether the task has loaded; clicks go to the
 * store as commands or page actions. Menus aren't rendered here: the store gets a menu's name and
 * position. The parent moves the keyboard focus through the ref, for instance back to a button
 * whose menu has closed.
 */
import { type MouseEvent, type Ref, useImperativeHandle, useRef } from 'react'
import type { ToolbarMenuName } from '../../common/browser/index.ts'
import { useStore } from '../base/index.ts'
import { useMessages } from '../i18n/index.ts'
import { IconButton } from '../ui/index.ts'
import { AddressForm } from './address-form.tsx'
import { type BrowserChromeStore, selectActiveTab } from './browser-chrome-store.ts'

export interface ToolbarFocus {
  focus(control: 'address' | ToolbarMenuName): void
}

export function BrowserToolbar({ store, ref }: { store: BrowserChromeStore; ref: Ref<ToolbarFocus> }) {
  const { translate } = useMessages('researchBrowser')
  const tab = useStore(store, selectActiveTab)
  // The dot shows while at least one download is progressing; without a task the value is
  // undefined, which renders nothing.
  const { isLoaded, isDownloading } = useStore(store, ({ task }) => ({
    isLoaded: task !== undefined,
    isDownloading: task?.downloads.some(({ status }) => status === 'progressing'),
  }))
  const address = useRef<HTMLInputElement>(null)
  const downloads = useRef<HTMLButtonElement>(null)
  const more = useRef<HTMLButtonElement>(null)

  // Having no dependency list, the handle is made anew on each render; it reads the element refs
  // only when called, so it finds the current elements.
  useImperativeHandle(ref, () => ({
    focus(control) {
      // The control's name is the key into this object, so the keys have to match the menu names
      // exactly.
      const target = { address, downloads, more }[control].current
      target?.focus({ preventScroll: true })
      // Selects the whole address, so that typing replaces it.
      if (control === 'address') address.current?.select()
    },
  }))

  // Returns the click handler for one menu, which is to open at the button's lower left corner, in
  // coordinates of the viewport. It measures currentTarget because target may be the icon inside
  // the button.
  const showMenu = (menu: ToolbarMenuName) => (event: MouseEvent) => {
    const { left, bottom } = event.currentTarget.getBoundingClientRect()
    void store.send({ kind: 'menu', menu, x: left, y: bottom })
  }

  return (
    <div className="vrd-bar vrd-browser-bar">
      <IconButton
        label={translate('home')}
        icon="House"
        disabled={!isLoaded}
        onClick={() => store.send({ kind: 'home' })}
      />
      <IconButton label="网页后退" icon="ArrowLeft" disabled={!tab?.back} onClick={() => store.actOnPage('back')} />
      <IconButton
        label="网页前进"
        icon="ArrowRight"
        disabled={!tab?.forward}
        onClick={() => store.actOnPage('forward')}
      />
      <IconButton
        label={tab?.loading ? '停止加载' : '刷新网页'}
        icon={tab?.loading ? 'X' : 'RefreshCw'}
        disabled={tab?.kind !== 'website'}
        onClick={() => store.actOnPage(tab?.loading ? 'stop' : 'reload')}
      />
      <AddressForm ref={address} tab={tab} onSubmit={text => store.submitAddress(text)} />
      <span className="vrd-browser-downloads">
        <IconButton ref={downloads} label="下载" icon="Download" disabled={!isLoaded} onClick={showMenu('downloads')} />
        {isDownloading && <span className="vrd-dot" role="img" aria-label="下载进行中" />}
      </span>
      <IconButton ref={more} label="网页更多操作" icon="Ellipsis" disabled={!isLoaded} onClick={showMenu('more')} />
    </div>
  )
}
