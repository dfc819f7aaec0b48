/*
 * Starts the gallery: it prepares a fake desktop, picks a page by the address and renders it below
 * a row of links. The fake must be answering and installed on `window` before the render, since
 * components may call it as soon as they mount. Each link loads the document anew, so this setup
 * runs again for every page.
 */
import '../../renderer/ui/kit.css'
import './gallery.css'
import { createRoot } from 'react-dom/client'
import type { AppSnapshot } from '../../common/app-snapshot.ts'
import { defaultAppSettings } from '../../common/settings/index.ts'
import { FakeDesktop } from '../support/window/fake-desktop.ts'
import { MemoryDrafts } from '../support/window/memory-drafts.ts'
import { ComposerMenus } from './composer-menus.tsx'
import { Buttons, Fields } from './controls.tsx'
import { ConversationPage } from './conversation/conversation-page.tsx'
import { Failures, Lists, Marks, Notices, Reading } from './display.tsx'
import { FileDrag } from './file-drag.tsx'
import { FileWorkspace } from './file-workspace.tsx'
import { Foundations } from './foundations.tsx'
import { ItemsPage } from './items/items-page.tsx'
import { LocalMcp, serveLocalMcp } from './local-mcp.tsx'
import { MessageComposerPage } from './message-composer-page.tsx'
import { Dialogs, Menus } from './overlays.tsx'
import { Patterns } from './patterns.tsx'
import { ResearchGroupsPage } from './research-groups-page.tsx'
import { serveResearchGroups } from './research-groups-service.ts'
import { SequenceMaps } from './sequence-maps.tsx'
import { serveWebsitePreview, WebsitePreview } from './website-preview.tsx'

/**
 * The catalogue's `defaultModel` has to be one of these ids. The second model has no description,
 * which shows that case too.
 */
const models = [
  { id: 'vrd-default', label: 'DeepSeek-Flash', description: '适合日常分析' },
  { id: 'glm-5.3-flash', label: 'GLM-5.3-Flash' },
]

/**
 * The chain keeps passing the same fake along, and its answers serve every page. The account
 * revision is 1 in both the settings and the snapshot, so the two agree. `showContextUsage`
 * follows the defaults in order to override them.
 */
const fake = new MemoryDrafts()
  .serveOn(serveWebsitePreview(new FakeDesktop()))
  .answer('vrd:model-catalog', () => ({ models, defaultModel: 'vrd-default' }))
  .answer('vrd:app-settings', () => ({
    accountRevision: 1,
    settings: { ...defaultAppSettings(), showContextUsage: true },
  }))
  .answer('vrd:report-error', ({ id }) => ({ id, status: 'sent' as const }))
  .answer('vrd:copy-text', () => null)
  .answer('vrd:snapshot', () => ({ account: { status: 'signed-in', revision: 1 } }) as AppSnapshot)

// These answers are registered only for their own page. The comparison is with the whole query, so
// `?research-groups&x` would not match.
if (location.search === '?research-groups') serveResearchGroups(fake)
if (location.search === '?local-mcp') serveLocalMcp(fake)

// A test brings a desktop of its own.
if (!('desktop' in window)) Object.assign(window, { desktop: fake.desktop })

/**
 * Only describes elements. Nothing in it mounts or runs a hook unless this page is the one
 * rendered, and the same holds for the contents of `pages`.
 */
const kit = (
  <>
    <Foundations />
    <Buttons />
    <Fields />
    <Dialogs />
    <Menus />
    <ComposerMenus />
    <Notices />
    <Failures />
    <Marks />
    <Lists />
    <Patterns />
    <FileWorkspace />
    <FileDrag />
    <Reading />
  </>
)

/** The address picks one: `?items`. */
const pages = [
  { search: '', title: '组件', content: kit },
  { search: '?items', title: '对话记录', content: <ItemsPage /> },
  { search: '?conversation', title: '完整对话', content: <ConversationPage /> },
  { search: '?message-composer', title: '消息输入框', content: <MessageComposerPage /> },
  { search: '?research-groups', title: '研究群', content: <ResearchGroupsPage /> },
  { search: '?sequences', title: '序列图谱', content: <SequenceMaps /> },
  { search: '?local-mcp', title: '本地 MCP', content: <LocalMcp /> },
  { search: '?website', title: '网站预览', content: <WebsitePreview /> },
]
/**
 * An unknown query such as `?foo` falls back to the first page, the component kit.
 */
const page = pages.find(({ search }) => search === location.search) ?? pages[0]

// `appendChild` returns the new `main` element, which becomes the React root, so the HTML needs no
// container of its own.
createRoot(document.body.appendChild(document.createElement('main'))).render(
  <>
    <nav className="gallery-row" aria-label="页面">
      {pages.map(({ search, title }) => (
        <a key={search} href={`index.html${search}`}>
          {title}
        </a>
      ))}
    </nav>
    <h1>{page?.title}</h1>
    {page?.content}
  </>,
)
