/*
 * Sets up a project for workbench tests: a fake desktop, an in-memory folder that answers its file
 * requests, and a page. The folder outlives each workbench, so what one has written is there for
 * the next.
 */
import { onTestFinished } from 'vitest'
import { DesktopError } from '../../common/errors/index.ts'
import { FakeDesktop } from '../../tests/support/window/fake-desktop.ts'
import { aPageOn, pass } from '../base/page.fixture.ts'
import { FileWorkbenchStore } from './file-workbench-store.ts'
import { FakeProjectFolder } from './project-folder.fixture.ts'

export const refusal = (code: string, message: string) => () => Promise.reject(new DesktopError(code, message))

/** A project with these files. Each `start` is a new workbench on it, as after a restart. */
export function aProject(texts: Record<string, string> = {}) {
  const fake = new FakeDesktop()
  const folder = new FakeProjectFolder(fake)
  aPageOn(fake)
  for (const [path, text] of Object.entries(texts)) folder.write(path, text)

  // The store registers its leave guard while it starts, so `leave` is returned only after that. A
  // test calls it to ask whether the page may be left.
  async function start() {
    let leave: () => boolean | Promise<boolean> = () => true
    const files = new FileWorkbenchStore({
      desktop: fake.desktop,
      projectId: 'p1',
      registerLeaveGuard(guard) {
        leave = guard
        return () => {}
      },
    })
    const end = files.start()
    // A test may also call `end` itself before it starts the next workbench.
    onTestFinished(end)
    await pass()
    return { files, end, leave, tree: files.tree, documents: files.documents, editing: files.editing }
  }

  return { fake, folder, start }
}
