/*
 * Carries out the window's preview requests and keeps at most one preview open. An opening is
 * authorized, finds its source and then hands over to `OpenPreview`; after the waits in between it
 * goes on only if it is still the current one and the account is the same. Closing stores the
 * reading position of a local page, which the next opening of that page by the same account picks
 * up.
 */
import { invalidInput } from '../../../common/errors/index.ts'
import type { LocalPreviewState } from '../../../common/files/index.ts'
import { fieldsOf, matches } from '../../../lib/pure/records.ts'
import { keepNewest } from '../../../lib/pure/ring.ts'
import { Timers } from '../../../lib/waiting/timers.ts'
import type { Guests, MainWindow } from '../../../shell/index.ts'
import { OpenPreview, type PreviewSource } from './open-preview.ts'
import { checkBounds, checkWebsiteUrl } from './preview-request.ts'
import { LocalHtmlPreviewServer } from './preview-server.ts'

interface LocalPreviewDependencies {
  guests: Guests
  window: Pick<MainWindow, 'contentSize'>
  findAccountKey(): string | undefined
  authorize(): Promise<void>
  projectRoot(projectId: string): Promise<string>
  tell(state: LocalPreviewState): void
}

/** From the request to open until the close. */
interface Opening {
  id: string
  accountKey: string | undefined
  /** The last that the window asked for, which may arrive while the preview is still opening. */
  bounds: unknown
  timers: Timers
  /**
   * Set only for a local file. Without it, closing stores no position.
   */
  positionKey?: string
  preview?: OpenPreview
}

const keptPositions = 100

/** Lays a project's HTML file or a website over the window, one at a time. */
export class LocalPreviewView {
  private current: Opening | undefined
  private readonly readingPositions = new Map<string, Promise<unknown>>()

  constructor(private readonly dependencies: LocalPreviewDependencies) {}

  async action(request: unknown): Promise<void> {
    const { id, kind, target, bounds } = fieldsOf(request)
    if (!matches(id, /^[a-z0-9-]{1,100}$/i)) throw invalidInput('预览请求无效。')
    if (kind === 'open') return this.open(id, target, bounds)
    const { current } = this
    // A late request for a preview that has been replaced must not touch its successor.
    if (current?.id !== id) return
    if (kind === 'close' || kind === 'stop' || !this.isValid(current)) return this.close()
    if (kind === 'back' || kind === 'forward') current.preview?.go(kind)
    if (kind !== 'bounds') return
    // Converted before it is stored, so bounds that are refused don't displace the last good ones.
    const placed = this.convert(bounds)
    current.bounds = bounds
    current.preview?.place(placed)
  }

  close(): void {
    const { timers, preview, positionKey } = this.current ?? {}
    // Cleared first, so that a guest reported lost during the closing doesn't start another.
    this.current = undefined
    timers?.close()
    const position = preview?.close()
    if (!position || !positionKey) return
    // Stored while it is still being captured, so that opening the page again waits for it.
    keepNewest(this.readingPositions, positionKey, position, keptPositions)
  }

  private async open(id: string, target: unknown, bounds: unknown): Promise<void> {
    const { guests, findAccountKey, authorize, tell } = this.dependencies
    // The old preview goes before the new target is checked, so even a refused opening leaves
    // nothing on show.
    this.close()
    const opening: Opening = { id, accountKey: findAccountKey(), bounds, timers: new Timers() }
    this.current = opening
    const isValid = () => this.isValid(opening)
    const end = () => this.current === opening && this.close()
    // The account can change without a request coming in, so this has to be looked up regularly.
    opening.timers.every(1000, () => isValid() || end())
    try {
      await authorize()
      if (!isValid()) return
      const source = await this.findSource(opening, target)
      if (!isValid()) return
      opening.preview = new OpenPreview({ ...source, id, isValid, tell, onLost: end })
      // The bounds are passed as a function because they may change while the partition opens.
      await opening.preview.open(guests, () => this.convert(opening.bounds))
    } catch (error) {
      // Does nothing if another opening has taken over, though the error still goes to whoever
      // asked for this one.
      end()
      throw error
    }
  }

  private async findSource(opening: Opening, target: unknown): Promise<PreviewSource> {
    const { kind, url, projectId, path, confirmedLargeFileStamp } = fieldsOf(target)
    if (kind === 'website') return { startUrl: checkWebsiteUrl(url) }
    if (kind !== 'localHtml' || typeof projectId !== 'string') throw invalidInput('预览目标无效。')
    const root = await this.dependencies.projectRoot(projectId)
    const server = await LocalHtmlPreviewServer.create(root, path, confirmedLargeFileStamp)
    // The account is part of the key, so one account doesn't get another's position. JSON keeps
    // the three parts apart.
    opening.positionKey = JSON.stringify([opening.accountKey, projectId, path])
    const savedPosition = await this.readingPositions.get(opening.positionKey)
    return { startUrl: server.url(), local: { projectId, server, savedPosition } }
  }

  private isValid(opening: Opening): boolean {
    // Compares the object and not its `id`, since the same `id` can be opened again.
    return this.current === opening && opening.accountKey === this.dependencies.findAccountKey()
  }

  private convert(bounds: unknown) {
    return checkBounds(bounds, this.dependencies.window.contentSize())
  }
}
