import type { Edition } from '../../common/build.ts'
import { FakeShell } from '../../shell/fake-shell.fixture.ts'
import { createDesktopCore } from './desktop-core.ts'
import { runApplication } from './lifecycle/application-lifecycle.ts'
import { rendererUrl } from './window/app-address.ts'
import { createMainWindow } from './window/main-window.ts'

interface Circumstances {
  edition?: Edition
  platform?: NodeJS.Platform
  userData?: string
  canRestore?: boolean
  /** False plays a page that never draws the application. */
  pageComesUp?: boolean
}

/** The core on the fake shell, with its window open and its gate open. */
export async function aRunningCore(circumstances: Circumstances = {}) {
  const { edition, platform, userData = '/no/data', canRestore = true, pageComesUp = true } = circumstances
  const shell = new FakeShell({ platform })
  const paths = { userData, code: '/no/code', renderer: '/no/pages', resources: '/no/resources' }
  const core = createDesktopCore(shell, paths, edition)
  core.state.localStoragePreparing = false
  core.state.restoringAccount = false

  await runApplication(core, async () => {
    const window = createMainWindow(core, '', { canRestore })
    shell.window.onEvaluate = () => pageComesUp
    await window.load(rendererUrl)
    await core.mainWindow.windowHandshake()
    window.focus()
  })

  /** Plays the page's answer to the question whether it may be left. */
  function answerCloseRequest(answer: unknown) {
    const [requestId] = shell.messages.pushed('vrd:confirm-close').at(-1) ?? []
    shell.messages.send('vrd:close-response', [requestId, answer])
  }

  return { ...core, shell, answerCloseRequest }
}
