import type { Session } from './session.ts'

/** The local paths of an array of `File` objects in a page; '' for each that has none. Releases the array. */
export async function pathsOfFiles(session: Session, arrayId: string): Promise<string[]> {
  const { result } = await session.send('Runtime.getProperties', { objectId: arrayId, ownProperties: true })
  const objectIds = result.filter(({ name }) => /^\d+$/.test(name)).map(({ value }) => value?.objectId)
  const paths = await Promise.all(objectIds.map(objectId => (objectId ? pathOf(session, objectId) : '')))
  for (const objectId of [arrayId, ...objectIds]) {
    if (objectId) session.post('Runtime.releaseObject', { objectId })
  }
  return paths
}

function pathOf(session: Session, objectId: string): Promise<string> {
  // Chromium refuses what isn't a file.
  return session.send('DOM.getFileInfo', { objectId }).then(
    ({ path }) => path,
    () => '',
  )
}
