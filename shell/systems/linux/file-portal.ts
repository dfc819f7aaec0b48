/*
 * Asks the desktop portal for files and waits for a signal that carries the answer. The call
 * itself only opens the dialog; a single deferred list collects the outcome, whichever comes
 * first: the response, the portal leaving the bus, or the bus closing. The last two count as a
 * dialog closed without a choice, so a caller who waits for the answer gets an empty list and
 * doesn't hang.
 */
import { randomBytes } from 'node:crypto'
import { fileURLToPath } from 'node:url'
import { isRecord } from '../../../lib/pure/records.ts'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { startingPoint } from '../../dialogs/starting-point.ts'
import type { FileFilter } from '../../interface/dialogs.ts'
import type { FileDialogRequest, NativeWindow } from '../operating-system.ts'
import type { Bus } from './dbus/bus.ts'
import { Variant } from './dbus/types.ts'

const service = 'org.freedesktop.portal.Desktop'
const chooser = { service, path: '/org/freedesktop/portal/desktop', interface: 'org.freedesktop.portal.FileChooser' }
const requestInterface = { service, interface: 'org.freedesktop.portal.Request' }
const chosenCode = 0
const globFilter = 0

/** The desktop's own file dialog. Rejects where there is no portal. */
export async function showPortalDialog(bus: Bus, request: FileDialogRequest, parent?: NativeWindow): Promise<string[]> {
  // The answer can overtake the call's reply, so it is recognised by a token and not by the path in that reply.
  const token = `dialog_${randomBytes(8).toString('hex')}`
  const chosen = deferred<string[]>()
  // These must be in place before the call, or a quick response would go unheard.
  const subscriptions = [
    bus.events.on('closed', () => chosen.resolve([])),
    await bus.watchService(service, isThere => isThere || chosen.resolve([])),
    await bus.listen(requestInterface, 'Response', ([code, results], { path }) => {
      // Responses to other dialogs arrive here too; the token at the end of the path tells them
      // apart.
      if (path?.endsWith(`/${token}`)) chosen.resolve(code === chosenCode ? localPaths(results) : [])
    }),
  ]
  try {
    const options = { handle_token: new Variant('s', token), ...(await portalOptions(request)) }
    // The parent's id is written in hexadecimal, so 255 becomes `x11:ff`.
    const body = [parent ? `x11:${parent.id.toString(16)}` : '', request.title, options]
    await bus.call(chooser, request.kind === 'save' ? 'SaveFile' : 'OpenFile', 'ssa{sv}', body)
    // Awaited inside the `try`, because a bare return would run `finally` and unsubscribe before
    // the answer came.
    return await chosen.promise
  } finally {
    for (const unsubscribe of subscriptions) unsubscribe()
  }
}

/**
 * Keys the request gives no value for are left out. The folder goes as bytes with a closing NUL,
 * not as text. Only a save dialog gets a suggested name, and only the others get `multiple` and
 * `directory`.
 */
async function portalOptions(request: FileDialogRequest): Promise<Record<string, Variant>> {
  const { buttonLabel, defaultPath, filters = [] } = request
  const { folder, name } = await startingPoint(defaultPath)
  return {
    ...(buttonLabel && { accept_label: new Variant('s', buttonLabel) }),
    ...(defaultPath && { current_folder: new Variant('ay', Buffer.from(`${folder}\0`)) }),
    ...(filters.length > 0 && { filters: new Variant('a(sa(us))', filters.map(portalFilter)) }),
    ...(request.kind === 'save'
      ? { current_name: new Variant('s', name) }
      : {
          multiple: new Variant('b', request.multiple === true),
          directory: new Variant('b', request.kind === 'folder'),
        }),
  }
}

function portalFilter({ name, extensions }: FileFilter): unknown[] {
  // Spells out both cases of each letter, so that the pattern also finds `PHOTO.PNG`: `png`
  // becomes `*.[pP][nN][gG]`.
  const inAnyCase = (text: string) =>
    text.replace(/[a-z]/gi, letter => `[${letter.toLowerCase()}${letter.toUpperCase()}]`)
  return [name, extensions.map(extension => [globFilter, extension === '*' ? '*' : `*.${inAnyCase(extension)}`])]
}

function localPaths(results: unknown): string[] {
  const uris = isRecord(results) && Array.isArray(results.uris) ? results.uris.map(String) : []
  // Drops addresses that aren't local files, since `fileURLToPath` throws on other schemes.
  return uris.filter(uri => uri.startsWith('file:///')).map(uri => fileURLToPath(uri))
}
