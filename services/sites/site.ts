/*
 * Holds what the journal and the archive share: their names and colours, the page layout, the
 * result list, the search schema and the reading of cookies. `sitePage` adds header, search form
 * and footer and passes the whole to `barePage`, which makes the HTML document. Both escape the
 * title but insert the other parts as they stand, so callers escape any visitor's text in those.
 */
import * as v from 'valibot'
import { escaped } from '../http/html.ts'
import { content, type WholeReply } from '../http/reply.ts'
import type { ReceivedRequest } from '../http/request.ts'

export interface Site {
  /** Browsers resolve every name below `localhost` to this machine, and treat each as a site of its own. */
  hostName: string
  name: string
  /**
   * Becomes the CSS variable `--colour` and the fill of the icon.
   */
  colour: string
}

export const journal: Site = { hostName: 'journal.localhost', name: '演示生物学报', colour: '#8a2f2b' }
export const archive: Site = { hostName: 'archive.localhost', name: '演示数据档案馆', colour: '#24518f' }

/** `servicesOrigin` tells the port. */
export function siteOrigin({ hostName }: Site, servicesOrigin: string): string {
  return `http://${hostName}:${new URL(servicesOrigin).port}`
}

/**
 * `q` may be missing, in which case the search routes take it as empty and list everything.
 */
export const searchQuery = v.strictObject({ q: v.optional(v.pipe(v.string(), v.maxLength(200))) })

const style = `
  body { margin: 0; color: #222; background: #fff; font: 15px/1.7 system-ui, sans-serif }
  header { display: flex; flex-wrap: wrap; gap: 8px 20px; align-items: center; padding: 12px 24px; border-bottom: 3px solid var(--colour) }
  header > a:first-child { margin-right: auto; font-size: 19px; font-weight: 700; text-decoration: none }
  main, footer { max-width: 760px; margin: 24px auto; padding: 0 24px }
  footer, small { color: #666; font-size: 13px }
  h1 { font-size: 24px; line-height: 1.3 }
  a { color: var(--colour) }
  li { margin-bottom: 12px }
  input, select, button { padding: 4px 10px; font: inherit }
  table { border-collapse: collapse; font-size: 13px }
  th, td { padding: 2px 10px; border: 1px solid #ddd; text-align: right }
  iframe { width: 100%; height: 240px; border: 1px solid #ddd }
  dialog { max-width: 360px; border: 0; border-radius: 8px }
  dialog::backdrop { background: rgb(0 0 0 / 45%) }`

/** A page without the site's header, for a pop-up or a frame. */
export function barePage({ name, colour }: Site, title: string, body: string): WholeReply {
  // Encoded below because a bare `#`, as in the colour, would end the data URL there.
  const icon = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 2 2"><circle cx="1" cy="1" r="1" fill="${colour}"/></svg>`
  return content(
    'text/html; charset=utf-8',
    `<!doctype html>
<html lang="zh-CN" style="--colour: ${colour}">
<meta name="viewport" content="width=device-width">
<link rel="icon" href="data:image/svg+xml,${encodeURIComponent(icon)}">
<title>${escaped(title)} - ${name}</title>
<style>${style}</style>
${body}`,
  )
}

export function sitePage(site: Site, title: string, { menu, main }: { menu: string; main: string }): WholeReply {
  return barePage(
    site,
    title,
    `<header>
  <a href="/">${site.name}</a>
  <form action="/search" role="search"><input type="search" name="q" aria-label="关键词"> <button>检索</button></form>
  ${menu}
</header>
<main><h1>${escaped(title)}</h1>${main}</main>
<footer>本站由本地服务提供，文章、作者与数据均为虚构。</footer>`,
  )
}

export function resultList(items: string[]): string {
  // Items are HTML already, links included, so they aren't escaped here.
  return items.length > 0 ? `<ul>${items.map(item => `<li>${item}</li>`).join('')}</ul>` : '<p>没有找到结果。</p>'
}

export function readCookie({ headers }: ReceivedRequest, name: string): string | undefined {
  // Turns the cookie header into a query string, so that `URLSearchParams` splits and decodes it:
  // `consent=yes; reader=%3Cb%3E` gives `<b>` for `reader`. The result is therefore raw text, to
  // be escaped before it goes into a page. Without the header or the name, it is undefined.
  return new URLSearchParams(headers.cookie?.replaceAll(/; */g, '&')).get(name) ?? undefined
}
