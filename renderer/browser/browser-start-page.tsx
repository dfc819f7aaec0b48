/*
 * Offers ways to open a site: a field for an address or search words, and buttons for recently
 * visited sites. Typed text goes through parseAddressOrSearch, and both ways end in onOpen, so the
 * caller decides how to navigate. The sites come from a store of this component's own, and their
 * list is left out while it is empty.
 */
import { type FormEvent, useState } from 'react'
import { type BrowserRecent, parseAddressOrSearch } from '../../common/browser/index.ts'
import { messageOf } from '../../lib/pure/text/message-of.ts'
import { useOwnedStore, useStore } from '../base/index.ts'
import { focusUnlessWriting, Icon, IconButton, InlineError, Input, keepComposingEnter } from '../ui/index.ts'
import { RecentSitesStore } from './recent-sites-store.ts'

export function BrowserStartPage({ onOpen }: { onOpen: (url: string) => void }) {
  const { sites } = useStore(useOwnedStore(() => new RecentSitesStore(window.desktop)))
  const [text, setText] = useState('')
  const [error, setError] = useState('')

  function submit(event: FormEvent) {
    event.preventDefault()
    try {
      // Text that yields no URL opens nothing and shows no error; only a throw does, with the
      // fallback sentence if the thrown value has no message.
      const url = parseAddressOrSearch(text)
      if (url) onOpen(url)
    } catch (refusal) {
      setError(messageOf(refusal) || '请输入有效的网址。')
    }
  }

  // Any edit drops the error, which was about the text as submitted.
  function edit(newText: string) {
    setText(newText)
    setError('')
  }

  return (
    <div className="vrd-browser-start">
      <form data-slot="search-input" onSubmit={submit}>
        <Icon name="Search" />
        <Input
          ref={focusUnlessWriting}
          variant="embedded"
          aria-label="搜索或输入网址"
          placeholder="使用 Bing 搜索，或输入网址"
          autoComplete="off"
          spellCheck={false}
          value={text}
          onChange={event => edit(event.target.value)}
          onKeyDown={keepComposingEnter}
        />
        {text && <IconButton type="submit" label="搜索" icon="ArrowRight" />}
      </form>
      {error && <InlineError>{error}</InlineError>}
      {sites.length > 0 && (
        <nav aria-label="最近浏览">
          {sites.map(site => (
            <button key={site.url} type="button" title={`${site.title}\n${site.url}`} onClick={() => onOpen(site.url)}>
              {site.icon ? <img src={site.icon} alt="" draggable={false} /> : <Icon name="Globe" size={24} />}
              <span>{labelOf(site)}</span>
            </button>
          ))}
        </nav>
      )}
    </div>
  )
}

function labelOf({ url, title }: BrowserRecent): string {
  return URL.parse(url)?.hostname.replace(/^www\./, '') || title || url
}
