import { lstat, stat } from 'node:fs/promises'
import { resolve } from 'node:path'
import type { System } from '../interface/desktop.ts'
import type { OperatingSystem } from '../systems/operating-system.ts'

/** Paths are made absolute, so that no opener takes one for an option, and must exist, since not all of them say so. */
export function createSystem(system: Pick<OperatingSystem, 'open' | 'showInFolder'>): System {
  return {
    async openExternal(url) {
      const { protocol, href } = new URL(url)
      if (protocol !== 'http:' && protocol !== 'https:') throw new Error(`A ${protocol} address can't be opened`)
      await system.open(href)
    },

    async openPath(path) {
      await stat(path)
      await system.open(resolve(path))
    },

    async showInFolder(path) {
      await lstat(path)
      await system.showInFolder(resolve(path))
    },

    async moveToTrash(path) {
      await lstat(path)
      const { default: trash } = await import('trash')
      await trash(resolve(path), { glob: false })
    },
  }
}
