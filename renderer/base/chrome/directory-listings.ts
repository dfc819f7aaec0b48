/*
 * Caches directory listings by path and reads them page by page through `readPage`.
 * `loadDirectory` registers a request, `perform` runs it, and `read` collects the pages. A result
 * is stored only while its request is still the registered one, so removing or replacing the map's
 * entry is how a read is cancelled. `loading` is a copy of that map's keys. Renames and vanished
 * directories rewrite the cached listings without reading anything.
 */
import { DesktopError, hasCode } from '../../../common/errors/index.ts'
import type { ProjectFileEntry } from '../../../common/files/index.ts'
import { directoryOf, isAtOrBelow, nameOf, renamedPath } from '../../../lib/pure/text/project-paths.ts'
import { keepUnchanged, Store } from '../store/index.ts'

export interface DirectoryListing {
  entries: ProjectFileEntry[]
  /** Null once the whole directory is listed. */
  nextOffset: number | null
}

interface ListingsState {
  listings: ReadonlyMap<string, DirectoryListing>
  loading: ReadonlySet<string>
}

interface DirectoryListingsDependencies {
  readPage: (path: string, offset: number) => Promise<DirectoryListing>
  onVanished?: (path: string) => void
}

interface ListingRequest {
  offset: number
  done?: Promise<void>
}

/** What is known of each directory. Only the newest request for a directory counts. */
export class DirectoryListings extends Store<ListingsState> {
  private readonly requests = new Map<string, ListingRequest>()

  constructor(private readonly dependencies: DirectoryListingsDependencies) {
    super({ listings: new Map(), loading: new Set() })
  }

  of(path: string): DirectoryListing | undefined {
    return this.state.listings.get(path)
  }

  /**
   * Answers from the parent's listing, so it is undefined while the parent, or the page with this
   * entry, hasn't been read.
   */
  kindOf(path: string): ProjectFileEntry['kind'] | undefined {
    return this.of(directoryOf(path))?.entries.find(entry => entry.path === path)?.kind
  }

  /** With an offset it adds one page. Without, it reads again as many entries as were shown. */
  async loadDirectory(path: string, offset = 0): Promise<void> {
    const running = this.requests.get(path)
    if (running && (offset > 0 || running.offset > 0)) {
      await running.done
      // Starts over after the wait, because the finished request may have changed what comes next.
      return offset > 0 ? this.loadDirectory(path, offset) : undefined
    }
    // Two calls for offset 100 add one page: after the first, `nextOffset` is 200 or null, and the
    // second stops here.
    if (offset > 0 && this.of(path)?.nextOffset !== offset) return
    const request: ListingRequest = { offset }
    // Replaces a running reload of the same directory, whose result then no longer counts.
    this.requests.set(path, request)
    this.set({ loading: new Set(this.requests.keys()) })
    request.done = this.perform(path, request)
    await request.done
  }

  clear(): void {
    this.requests.clear()
    this.set({ listings: new Map(), loading: new Set() })
  }

  /** What was listed stays in view until it is read again. */
  followRename(from: string, to: string): void {
    const listings = new Map<string, DirectoryListing>()
    for (const [path, { entries, nextOffset }] of this.state.listings) {
      // The entry that had the new name is dropped first, or the directory would show that path
      // twice.
      const others = entries.filter(entry => entry.path !== to)
      const renamed = others.map(entry => (isAtOrBelow(entry.path, from) ? withRenamedPath(entry, from, to) : entry))
      // Of what had that name before, and is gone, nothing counts.
      if (!isAtOrBelow(path, to)) listings.set(renamedPath(path, from, to), { entries: renamed, nextOffset })
    }
    // A read under the old path would otherwise store its listing there again.
    this.dropRequests(from)
    this.set({ listings })
  }

  private async perform(path: string, request: ListingRequest): Promise<void> {
    // Compares the object, not the path, so a newer request for the same directory outdates this
    // one.
    const isCurrent = () => !this.ended && this.requests.get(path) === request
    try {
      const listing = await this.read(path, request.offset, isCurrent)
      if (isCurrent()) this.set({ listings: new Map(this.state.listings).set(path, listing) })
    } catch (error) {
      // The failure of an outdated request concerns nobody.
      if (!isCurrent()) return
      // An empty path is never forgotten. Its error goes to the caller like any other.
      if (!path || !hasCode(error, 'DIRECTORY_NOT_FOUND')) throw error
      this.forgetDirectory(path)
    } finally {
      // Only its own registration is removed. A newer request's must stay.
      if (isCurrent()) this.requests.delete(path)
      this.set({ loading: new Set(this.requests.keys()) })
    }
  }

  private async read(path: string, offset: number, isCurrent: () => boolean): Promise<DirectoryListing> {
    const shown = this.of(path)
    const entries = offset > 0 && shown ? [...shown.entries] : []
    // With 250 entries shown and pages of 100, a reload reads three pages and ends with 300. An
    // added page wants no minimum, so the loop runs once.
    const wanted = offset > 0 ? 0 : (shown?.entries.length ?? 0)
    let cursor: number | null = offset
    do {
      const from: number = cursor
      const page = await this.dependencies.readPage(path, from)
      cursor = page.nextOffset
      // A cursor that stands still or goes back would make the loop read the same page again and
      // again.
      if (cursor !== null && cursor <= from) throw new DesktopError('PAGING_STALLED', '目录分页未前进，请刷新后重试。')
      entries.push(...page.entries)
    } while (isCurrent() && cursor !== null && entries.length < wanted)
    // A file made between two pages pushes an entry from one into the next.
    const listing = { entries: [...new Map(entries.map(entry => [entry.path, entry])).values()], nextOffset: cursor }
    return shown ? keepUnchanged(shown, listing) : listing
  }

  private forgetDirectory(gone: string): void {
    const listings = new Map<string, DirectoryListing>()
    for (const [path, listing] of this.state.listings) {
      // Only a directory's entry goes. A file that has taken the same path keeps its row.
      const entries = listing.entries.filter(entry => entry.kind !== 'directory' || entry.path !== gone)
      if (!isAtOrBelow(path, gone)) listings.set(path, { ...listing, entries })
    }
    this.dropRequests(gone)
    this.set({ listings })
    this.dependencies.onVanished?.(gone)
  }

  private dropRequests(top: string): void {
    for (const path of this.requests.keys()) {
      if (isAtOrBelow(path, top)) this.requests.delete(path)
    }
  }
}

function withRenamedPath(entry: ProjectFileEntry, from: string, to: string): ProjectFileEntry {
  const path = renamedPath(entry.path, from, to)
  return { ...entry, path, name: nameOf(path) }
}
