import { type FormEvent, type Ref, useEffect, useRef, useState } from 'react'
import { type BrowserTabState, blankAddress } from '../../common/browser/index.ts'
import { useStableCallback } from '../base/index.ts'
import { useMessages } from '../i18n/index.ts'
import { Icon, IconButton, Input, keepComposingEnter } from '../ui/index.ts'

interface AddressFormProps {
  tab: BrowserTabState | undefined
  /** Returns whether the text led somewhere. */
  onSubmit: (text: string) => boolean
  ref: Ref<HTMLInputElement>
}

export function AddressForm({ tab, onSubmit, ref }: AddressFormProps) {
  const { translate } = useMessages('researchBrowser')
  const address = tab && tab.url !== blankAddress ? tab.url : ''
  // While it is edited, a page that moves on leaves the text alone. Another tab ends that.
  const [edit, setEdit] = useState<{ tabId?: string; text: string }>()
  const text = edit && edit.tabId === tab?.id ? edit.text : address
  const form = useRef<HTMLFormElement>(null)

  /** The field stays the active one while the user is in another program, perhaps to copy the rest. */
  const leave = useStableCallback(() => {
    if (!form.current?.contains(document.activeElement)) setEdit(undefined)
  })

  // When a web page takes the focus, the field is still the active one at its own blur, but not at the window's.
  useEffect(() => {
    window.addEventListener('blur', leave)
    return () => window.removeEventListener('blur', leave)
  }, [leave])

  function submit(event: FormEvent) {
    event.preventDefault()
    if (onSubmit(text)) setEdit(undefined)
  }

  return (
    <form ref={form} className="vrd-browser-address" data-slot="search-input" onSubmit={submit}>
      {address.startsWith('http:') ? (
        <span className="vrd-badge" data-tone="warning" title="HTTP 连接未加密">
          不安全
        </span>
      ) : (
        <span title="网站地址">
          <Icon name="Globe" tone="muted" />
        </span>
      )}
      <Input
        ref={ref}
        variant="embedded"
        aria-label="网页地址"
        placeholder={translate('address')}
        autoComplete="off"
        spellCheck={false}
        value={text}
        onFocus={() => setEdit({ tabId: tab?.id, text })}
        onChange={event => setEdit({ tabId: tab?.id, text: event.target.value })}
        onBlur={leave}
        onKeyDown={keepComposingEnter}
      />
      {/* Taking the focus would end the editing before the click arrives. */}
      <IconButton type="submit" label="打开网址" icon="ArrowRight" onMouseDown={event => event.preventDefault()} />
    </form>
  )
}
