/*
 * Checks which files of a user-data folder each scope lists, in what order, and that a symbolic
 * link in a place the listing looks at makes it fail. One table serves as the folder's contents
 * and as the expected answer, so a new location needs just a row in the right place.
 */
import { mkdir, symlink } from 'node:fs/promises'
import { dirname, join, relative } from 'node:path'
import { expect, test } from 'vitest'
import { aProfile, unreadableKey } from './profile.fixture.ts'
import { listSealedFiles } from './sealed-locations.ts'

/**
 * Hex digits and hyphens, 36 in all, which is the form the rule for attachments asks for.
 */
const id = '0f8fad5b-d9cb-469f-a165-70867728950e'

/**
 * The rows stand in the order the listing must give: top-level files, then the folders as their
 * table has them, then the session states. `B` comes before `a` because names are compared by
 * character code.
 */
const files = [
  ['account.encrypted', 'startup'],
  ['enterprise-model.encrypted', 'startup'],
  ['unknown.encrypted', 'never'],
  ['app-settings/B/settings.encrypted', 'startup'],
  ['app-settings/a/settings.encrypted', 'startup'],
  ['app-settings/a/settings.encrypted.tmp', 'never'],
  [`app-settings/a/settings.encrypted.${id}.unreadable`, 'never'],
  [`business-drafts/a/direct-1.attachments/${id}`, 'all'],
  ['business-drafts/a/direct-1.attachments/notes.txt', 'never'],
  ['business-drafts/a/direct-1.encrypted', 'startup'],
  ['provider-image-refs/scope-key.enc', 'all'],
  ['avatars/a/images/b/key.encrypted', 'all'],
  ['avatars/a/images/b/picture.encrypted', 'never'],
  ['avatars/a/versions.encrypted', 'all'],
  ['collaboration-views/a/b/key.encrypted', 'all'],
  ['collaboration-views/a/b/view.encrypted', 'never'],
  ['divur-accounts/a/desktop-state.encrypted', 'startup'],
  ['divur-accounts/a/deeper/desktop-state.encrypted', 'never'],
] as const

test.each(['startup', 'all'] as const)('the scope %s lists its files in order', async scope => {
  const { root, put } = await aProfile()
  // Written last to first, so that the order of creation cannot pass for the order of the listing.
  for (const [path] of files.toReversed()) await put(path, '')
  // The runtime's home holds links of its own, which are none of our business.
  await symlink('/', join(root, 'divur-accounts/a/link'))

  const listed = await listSealedFiles(root, scope)

  // A `startup` file belongs to both scopes, an `all` file only to the wider one.
  const expected = files.filter(([, listedIn]) => listedIn === 'startup' || listedIn === scope)
  expect(listed.map(path => relative(root, path))).toEqual(expected.map(([path]) => path))
})

test.each([
  'account.encrypted',
  'app-settings',
  'app-settings/a/anything',
  'divur-accounts/a',
  'divur-accounts/a/desktop-state.encrypted',
])('a link at %s ends the listing', async path => {
  const { root } = await aProfile()
  await mkdir(dirname(join(root, path)), { recursive: true })
  // The target does not exist, yet the link must be refused and not be taken for a missing file.
  await symlink('nowhere', join(root, path))

  await expect(listSealedFiles(root, 'startup')).rejects.toMatchObject(unreadableKey)
})
