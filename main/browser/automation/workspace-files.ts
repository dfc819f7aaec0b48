import { lstat, mkdir, realpath, rmdir } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { readFileBounded } from '../../../lib/files/read-bounded.ts'
import { isInside } from '../../../lib/files/walk-inside.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { serverName } from './server-config.ts'

const screenshotLimitBytes = 20 * MiB
const pictureLink = /\]\(([^\n]+?\.(?:png|jpe?g))\)/g

/** The server may read what the agent must not send to a website, so every path in a call is held to the workspace here. */
export class WorkspaceFiles {
  readonly outputFolder: string
  /** Where the server expects a download, under the id by which it was announced. */
  readonly downloadFolder: string

  /** `workspace` is a real path. */
  constructor(
    readonly workspace: string,
    connectionId: string,
  ) {
    this.outputFolder = join(workspace, '.vrd-browser', connectionId)
    this.downloadFolder = join(this.outputFolder, 'traces')
  }

  /** One level at a time, so that nothing is made beyond a link that leads out. */
  async ensureOutputFolders(): Promise<void> {
    for (const folder of this.ownFolders) {
      await mkdir(folder, { recursive: true })
      if (!(await this.leadsInside(folder))) throw new Error('BROWSER_FILE_OUTSIDE_WORKSPACE')
    }
  }

  /** A session that never browsed leaves nothing in the project. */
  async removeEmptyOutputFolders(): Promise<void> {
    for (const folder of this.ownFolders.reverse()) {
      // It fails for a folder that holds something.
      if (await this.leadsInside(folder)) await rmdir(folder).catch(() => {})
    }
  }

  async checkArguments(tool: string, args: unknown): Promise<void> {
    const { paths, filename } = fieldsOf(args)
    for (const path of tool === 'browser_file_upload' && Array.isArray(paths) ? paths : []) {
      if (typeof path !== 'string' || !(await this.leadsInside(path))) {
        throw new Error('BROWSER_UPLOAD_OUTSIDE_WORKSPACE')
      }
    }
    if (typeof filename === 'string' && !(await this.mayBeWritten(resolve(this.workspace, filename)))) {
      throw new Error('BROWSER_FILE_OUTSIDE_WORKSPACE')
    }
  }

  /** The picture that a finished call has saved. */
  async readScreenshot(item: object): Promise<Uint8Array | undefined> {
    for (const candidate of screenshotCandidates(item)) {
      const path = await this.findRealPath(candidate)
      if (!path || !isInside(this.workspace, path)) continue
      const bytes = await readFileBounded(path, screenshotLimitBytes).catch(() => undefined)
      if (bytes) return bytes
    }
    return undefined
  }

  private get ownFolders(): string[] {
    return [dirname(this.outputFolder), this.outputFolder, this.downloadFolder]
  }

  private async mayBeWritten(path: string): Promise<boolean> {
    const parent = await this.findRealPath(dirname(path))
    if (!parent || !isInside(this.workspace, parent) || !isInside(this.workspace, path)) return false
    // A link to nothing has no real path, but a write would follow it.
    const isTaken = await lstat(path).then(Boolean, () => false)
    return !isTaken || this.leadsInside(path)
  }

  private async leadsInside(path: string): Promise<boolean> {
    const real = await this.findRealPath(path)
    return real !== undefined && real !== this.workspace && isInside(this.workspace, real)
  }

  private findRealPath(path: string): Promise<string | undefined> {
    return realpath(resolve(this.workspace, path)).catch(() => undefined)
  }
}

function screenshotCandidates(item: object): string[] {
  const { server, tool, status, error, arguments: args, result } = fieldsOf(item)
  if (server !== serverName || tool !== 'browser_take_screenshot' || status !== 'completed' || error) return []
  const { content } = fieldsOf(result)
  const text = (Array.isArray(content) ? content : []).map(part => fieldsOf(part).text).join('\n')
  const linked = [...text.matchAll(pictureLink)].map(([, target]) => target)
  return [fieldsOf(args).filename, ...linked].filter(path => typeof path === 'string')
}
