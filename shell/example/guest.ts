/*
 * Puts a web page into a partition of its own inside the window. The returned function keeps the
 * open partition in a closure: one call creates it with a guest, the next closes it. The
 * partition's options decide on pop-ups, permissions and downloads, while the guest's events lead
 * to texts, a menu, a search or a reload.
 */
import type { Guest, MainWindow, Partition, PartitionOptions, Shell } from '../index.ts'

const site = `<!doctype html><title>A guest</title><body style="font: 14px sans-serif; background: #eef6f3">
  <p>A web page inside the window. Try a right click, and Ctrl+F to mark "page".
  <p><a href="https://example.org/">A web site</a> · <a href="/next">The next page</a> · <a href="/" target="_blank">A pop-up</a>
  · <a href="data:,a%2Cb" download="table.csv">A download</a>
  <p><button onclick="document.title = prompt('A new title?')">Dialog</button>
  <button onclick="navigator.geolocation.getCurrentPosition(() => {})">Permission</button> <input>`

/** Returns what shows a guest page in the lower half of the window, and closes it the next time. */
export function toggleGuest(shell: Shell, window: MainWindow, tell: (text: string) => void): () => Promise<string> {
  const options: PartitionOptions = {
    name: 'example',
    lasting: true,
    shortcuts: [{ key: 'f' }],
    site: {
      scheme: 'site',
      // Every address of the scheme gets the same page, so `/next` differs in its address only and
      // gives `Back` somewhere to go.
      handler: () => ({ status: 200, headers: { 'content-type': 'text/html; charset=utf-8' }, body: site }),
    },
    allowPopup({ url }) {
      tell(`Refused a pop-up to ${url}`)
      return false
    },
    // An aborted signal closes the question, which then counts as `No`.
    async allowPermission({ origin, permission }, _guest, signal) {
      const message = `May ${origin} use ${permission}?`
      return (await shell.dialogs.showMessageBox({ type: 'question', message, buttons: ['No', 'Yes'], signal })) === 1
    },
    placeDownload: ({ suggestedName }) => shell.dialogs.showSaveDialog({ title: 'Save', defaultPath: suggestedName }),
  }

  function show(guest: Guest): void {
    // Leaves 8 pixels at the sides and below: a content of 720 by 420 gives x 8, y 210, width 704
    // and height 202.
    const place = () => {
      const { width, height } = window.contentSize()
      guest.setBounds({ x: 8, y: height / 2, width: width - 16, height: height / 2 - 8 })
    }
    const menu = [
      { label: 'Back', click: () => guest.goBack() },
      { label: 'Paste', click: () => guest.edit('paste') },
    ]
    // `on` returns the function that ends the listening. Without this, each guest that was closed
    // would leave a `resize` listener behind.
    guest.events.on('destroyed', window.events.on('resize', place))
    guest.events.on('changed', () => tell(`${guest.state.title} at ${guest.state.url}`))
    guest.events.on('context-menu', point => shell.menus.popup(menu, point))
    guest.events.on('shortcut', () => guest.find('page', { next: true }).catch(error => tell(String(error))))
    guest.events.on('crashed', () => guest.reload())
    // `resize` tells only of later changes, so the first bounds are set by hand.
    place()
    guest.setVisible(true)
    guest.load('site://example/')
  }

  let partition: Partition | undefined
  return async () => {
    const open = partition
    partition = open ? undefined : await shell.guests.openPartition(options)
    if (partition) show(partition.createGuest())
    await open?.close()
    return open ? 'closed' : 'shown'
  }
}
