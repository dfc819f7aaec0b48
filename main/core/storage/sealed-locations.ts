/*
 * Finds the files below a user-data folder that may hold sealed data, and tells which progress
 * group a path belongs to. Fixed top-level names, a table of folders with a rule for each, and the
 * session states are looked up side by side and joined in that order. Selection goes by path and
 * file type; no content is read here. Every lookup passes through `refuseLink`, so one symbolic
 * link on the way fails the whole listing, while a missing file or folder just adds nothing.
 */
import type { Dirent, Stats } from 'node:fs'
import { lstat, readdir } from 'node:fs/promises'
import { join, relative, sep } from 'node:path'
import type { StorageGroup } from '../../../common/local-storage-progress.ts'
import { unlessMissing } from '../../../lib/system-error.ts'
import { unreadableStorage } from './storage-errors.ts'

/** `startup` is what signing in and the first screens need. The rest is opened by its service, when it is used. */
type Scope = 'startup' | 'all'

/** Judges the path of a file below a location, which has forward slashes on every system. */
type FileRule = (path: string) => boolean

/**
 * The end of the path decides, so `a/settings.encrypted` is taken and `a/settings.encrypted.tmp`
 * is not. An attachment has no extension and is known by its folder and its 36-character name.
 */
const sealedOrAttached: FileRule = path => /\.(encrypted|enc)$|\.attachments\/[0-9a-f-]{36}$/.test(path)
/**
 * Takes `a/versions.encrypted` and `a/images/b/key.encrypted`, but not
 * `a/images/b/picture.encrypted`.
 */
const avatarIndex: FileRule = path => /^[^/]+\/(versions|images\/[^/]+\/key)\.encrypted$/.test(path)
/**
 * Takes the name at any depth, but only as a whole: `a/b/key.encrypted` fits, `a/monkey.encrypted`
 * does not.
 */
const cacheKey: FileRule = path => /(^|\/)key\.encrypted$/.test(path)

const topLevelFiles = [
  'account.encrypted',
  'enterprise-model.encrypted',
  'vrd-notices-cache.encrypted',
  'vrd-installation-id.encrypted',
  'qa-experience.encrypted',
]

/**
 * The order of the rows is the order of the result, and a rule sees the path without the folder's
 * own name.
 */
const folders: [name: string, scope: Scope, takes: FileRule][] = [
  ['app-settings', 'startup', sealedOrAttached],
  ['business-drafts', 'startup', sealedOrAttached],
  ['collaboration-drafts', 'startup', sealedOrAttached],
  ['remote-devices', 'all', sealedOrAttached],
  ['sandbox-ledger', 'all', sealedOrAttached],
  ['sandbox-agent', 'all', sealedOrAttached],
  ['observability', 'all', sealedOrAttached],
  ['telemetry', 'all', sealedOrAttached],
  ['activity-retention', 'all', sealedOrAttached],
  ['provider-image-refs', 'all', sealedOrAttached],
  ['research-directory', 'all', sealedOrAttached],
  ['avatars', 'all', avatarIndex],
  ['collaboration-views', 'all', cacheKey],
  ['collaboration-images', 'all', cacheKey],
]

const groupsByFolder = new Map<string, StorageGroup>([
  ['app-settings', 'settings'],
  ['business-drafts', 'drafts'],
  ['collaboration-drafts', 'drafts'],
  ['divur-accounts', 'sessions'],
])

export function storageGroupOf(root: string, path: string): StorageGroup {
  // `relative` answers with the system's own separator, hence `sep`. So
  // `app-settings/a/settings.encrypted` gives `settings`, `account.encrypted` gives `account`, and
  // a path in `avatars` falls through to `data`.
  const [first = ''] = relative(root, path).split(sep)
  return groupsByFolder.get(first) ?? (first.endsWith('.encrypted') ? 'account' : 'data')
}

/** In a fixed order. A symbolic link could lead the migration out of the user-data folder, so it ends the listing. */
export async function listSealedFiles(root: string, scope: Scope = 'all'): Promise<string[]> {
  // `Promise.all` keeps the order of its arguments whichever lookup ends first, and rejects as
  // soon as one of them does.
  const lists = await Promise.all([
    ...topLevelFiles.map(name => fileIfThere(join(root, name))),
    ...folders
      .filter(([, folderScope]) => scope === 'all' || folderScope === scope)
      .map(([name, , takes]) => filesBelow(join(root, name), scope, takes)),
    sessionStates(join(root, 'divur-accounts')),
  ])
  return lists.flat()
}

async function filesBelow(location: string, scope: Scope, takes: FileRule, prefix = ''): Promise<string[]> {
  const lists: string[][] = []
  for (const entry of await sortedEntries(join(location, prefix))) {
    // The link check comes before the rule, so even a link with a name that no rule takes ends the
    // listing.
    const path = prefix + refuseLink(entry).name
    if (entry.isFile() && takes(path)) lists.push([join(location, path)])
    // At startup the attachment folders are not entered at all, so neither their files nor any
    // links inside them are seen.
    const isWanted = scope === 'all' || !path.endsWith('.attachments')
    if (entry.isDirectory() && isWanted) lists.push(await filesBelow(location, scope, takes, `${path}/`))
  }
  return lists.flat()
}

/** A runtime home may hold any amount of anything, so it is not walked. */
async function sessionStates(location: string): Promise<string[]> {
  // Links are refused before the filter, which would otherwise drop them silently, since the entry
  // of a link is not a directory.
  const homes = (await sortedEntries(location)).map(refuseLink).filter(entry => entry.isDirectory())
  const lists = await Promise.all(homes.map(home => fileIfThere(join(location, home.name, 'desktop-state.encrypted'))))
  return lists.flat()
}

async function fileIfThere(path: string): Promise<string[]> {
  return (await findUnlinked(path))?.isFile() ? [path] : []
}

async function sortedEntries(folder: string): Promise<Dirent[]> {
  if (!(await findUnlinked(folder))?.isDirectory()) return []
  const entries = await readdir(folder, { withFileTypes: true })
  // Plain comparison does not depend on the user's language. Names within one folder differ, so
  // equality needs no case.
  return entries.sort((a, b) => (a.name < b.name ? -1 : 1))
}

async function findUnlinked(path: string): Promise<Stats | undefined> {
  // `lstat` describes the link itself, where `stat` would follow it and hide that there was one.
  const stats = await unlessMissing(lstat(path))
  return stats && refuseLink(stats)
}

function refuseLink<Entry extends Dirent | Stats>(entry: Entry): Entry {
  if (entry.isSymbolicLink()) throw unreadableStorage()
  return entry
}
