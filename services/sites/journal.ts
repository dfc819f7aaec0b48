/*
 * Serves the pages of the journal: article lists, search, a login and, for each study, an article
 * with a PDF. What a visitor sees depends on two cookies alone, as nothing is kept on the server:
 * `reader` opens the full text and names the reader in the menu, and `consent` keeps the cookie
 * dialog away. Login runs in a pop-up, whose reply sets the cookie and reloads the page that
 * opened it. Articles link to the archive and embed its preview, which is why the archive's origin
 * is passed in.
 */
import * as v from 'valibot'
import { escaped } from '../http/html.ts'
import { content, type WholeReply } from '../http/reply.ts'
import type { ReceivedRequest } from '../http/request.ts'
import { type Route, route } from '../http/route.ts'
import { textUpTo } from '../http/schemas.ts'
import { onePagePdf } from '../pdf/one-page-pdf.ts'
import { barePage, journal, readCookie, resultList, searchQuery, sitePage } from './site.ts'
import { type Study, searchStudies } from './studies.ts'

/**
 * 30 days in seconds, 2592000. The script in the dialog and the login reply share these
 * attributes.
 */
const lasting = `Path=/; Max-Age=${30 * 24 * 60 * 60}; SameSite=Lax`

/**
 * The script stands after the dialog because `wall` must exist when it runs. The form only closes
 * the dialog and sends nothing. Closing it without the button sets no cookie, so the next page
 * shows it again.
 */
const cookieWall = `<dialog id="wall" aria-label="Cookie 提示">
  <p>本站使用 Cookie 记住您的登录状态。</p>
  <form method="dialog"><button onclick="document.cookie = 'consent=yes; ${lasting}'">接受 Cookie</button></form>
</dialog>
<script>wall.showModal()</script>`

/**
 * `tell` serves as both callbacks. A found position has no `code`, so it counts as allowed, just
 * like a timeout.
 */
const nearbyLibraries = `<p>
  <button onclick="navigator.geolocation.getCurrentPosition(tell, tell, { timeout: 2000 })">查找附近的馆藏</button> <output id="nearby"></output>
</p>
<script>
  // Only a refusal has the code 1. Without a location service, an allowed request fails in another way.
  const tell = ({ code }) => { nearby.value = code === 1 ? '未获准读取位置。' : '已获准读取位置：附近没有馆藏。' }
</script>`

const loginForm = `<main><h1>读者登录</h1>
  <form method="post" enctype="multipart/form-data">
    <label>读者名 <input name="reader" required autofocus></label> <button>登录</button>
  </form>
  <p><small>任何名字都可以登录。</small></p>
</main>`

export function journalRoutes(archiveOrigin: string): Route[] {
  return [
    route('GET /', {}, ({ request }) => page(request, '最新文章', articleList(searchStudies()) + nearbyLibraries)),
    route('GET /search', { query: searchQuery }, ({ request, query: { q = '' } }) =>
      page(request, `检索：${q}`, articleList(searchStudies(q))),
    ),
    route('GET /login', {}, () => barePage(journal, '读者登录', loginForm)),
    route('POST /login', { form: v.strictObject({ reader: textUpTo(40) }) }, ({ body }) => logIn(body.reader)),
    ...searchStudies().flatMap(study => [
      route(`GET /articles/${study.articleId}`, {}, ({ request }) =>
        page(request, study.title, article(study, archiveOrigin, readCookie(request, 'reader') !== undefined)),
      ),
      route(`GET /articles/${study.articleId}.pdf`, {}, () =>
        content('application/pdf', onePagePdf([study.englishTitle, `A made-up article. Data: ${study.accession}`])),
      ),
    ]),
  ]
}

function page(request: ReceivedRequest, title: string, main: string): WholeReply {
  // Undefined means not logged in, and the full text of an article hangs on the same test.
  const reader = readCookie(request, 'reader')
  const login = `<button onclick="window.open('/login', 'login', 'width=420,height=320')">登录</button>`
  return sitePage(journal, title, {
    menu: reader === undefined ? login : `<span>已登录：${escaped(reader)}</span>`,
    main: readCookie(request, 'consent') ? main : main + cookieWall,
  })
}

function logIn(reader: string): WholeReply {
  // The browser stores the cookie of this reply before the script runs, so the reloaded page
  // already shows the reader. `opener` is null when the login page was opened directly, hence the
  // `?.`.
  const reply = barePage(journal, '已登录', '<p>已登录。</p><script>opener?.location.reload(); window.close()</script>')
  // Encoded because a name may hold a semicolon or Chinese characters; `readCookie` decodes it.
  // Page scripts needn't read this cookie, so it can be HttpOnly, unlike `consent`, which a script
  // sets.
  const cookie = `reader=${encodeURIComponent(reader)}; HttpOnly; ${lasting}`
  return { ...reply, headers: { ...reply.headers, 'set-cookie': cookie } }
}

function articleList(found: Study[]): string {
  return resultList(
    found.map(({ articleId, title, authors }) => `<a href="/articles/${articleId}">${title}</a><br>${authors}`),
  )
}

function article(study: Study, archiveOrigin: string, isReader: boolean): string {
  // Without a login these sections are left out of the HTML altogether, not merely hidden.
  const sections = Object.entries(study.sections).map(([heading, text]) => `<h2>${heading}</h2><p>${text}</p>`)
  const dataset = `${archiveOrigin}/datasets/${study.accession}`
  return `<p>${study.authors} · <a href="/articles/${study.articleId}.pdf">PDF</a></p>
<h2>摘要</h2><p>${study.summary}</p>
${isReader ? sections.join('') : '<p><em>登录后可以阅读全文。</em></p>'}
<h2>数据</h2>
<p>原始数据存放于 <a href="${dataset}">${study.accession}</a>。</p>
<iframe title="数据预览" src="${dataset}/preview"></iframe>`
}
