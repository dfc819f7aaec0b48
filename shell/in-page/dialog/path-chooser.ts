/*
 * Draws one state of a path chooser and hands the user's next wish to `act`. Opening a folder or
 * making one isn't done here: the caller gets the action and draws again with a new view. The
 * dialog's helper resolves a promise with it, so one drawing yields one action.
 */
import type { FolderEntry, PathChooserAction, PathChooserView } from '../../wire/dialog-helper.ts'
import { words } from '../../wire/words.ts'
import { button, element } from '../element.ts'
import { drawFrame } from './dialog-frame.ts'

type Act = (action: PathChooserAction) => void

export function drawPathChooser({ title, acceptLabel, path, parent, entries, problem }: PathChooserView, act: Act) {
  const place = element('input', { value: path, ariaLabel: words.place, spellcheck: false })
  // Read when accepting, so it takes a path that was typed as well as one filled in by an entry.
  const accept = () => act({ kind: 'accept', path: place.value })
  const cancel = () => act({ kind: 'cancel' })
  // At the topmost folder `parent` is null and the button is disabled.
  const up = button(words.parentFolder, () => act({ kind: 'open', path: parent ?? path }), {
    className: 'control',
    disabled: parent === null,
  })
  const list = element(
    'div',
    { className: 'entries', role: 'group', ariaLabel: words.folderContent },
    ...entries.map(entry => drawEntry(entry, place, act)),
  )
  const footer = element(
    'footer',
    {},
    button(words.newFolder, () => askFolderName(list, act), { className: 'control' }),
    button(words.cancel, cancel, { className: 'control' }),
    button(acceptLabel, accept, { className: 'control default' }),
  )
  const alert = element('p', { role: 'alert', hidden: !problem }, problem)
  const content = [form(accept, up, place), list, alert, footer]
  drawFrame(title, element('main', { className: 'chooser', role: 'dialog', ariaLabel: title }, ...content), cancel)
  place.focus()
}

function drawEntry({ name, path, isFolder }: FolderEntry, place: HTMLInputElement, act: Act): HTMLElement {
  const press = () => {
    if (isFolder) act({ kind: 'open', path })
    else place.value = path
  }
  return button(name, press, { className: isFolder ? 'entry folder' : 'entry' })
}

function askFolderName(list: HTMLElement, act: Act): void {
  const name = element('input', { ariaLabel: words.folderName, placeholder: words.folderName, required: true })
  // Pressing the button again replaces the earlier form, so there is one at most.
  list.querySelector('form')?.remove()
  list.prepend(
    form(
      () => act({ kind: 'make-folder', name: name.value }),
      name,
      element('button', { className: 'control' }, words.ok),
    ),
  )
  name.focus()
}

function form(submit: () => void, ...children: HTMLElement[]): HTMLFormElement {
  const onsubmit = (event: Event) => {
    // Without this the browser would submit the form by loading a page in place of the dialog.
    event.preventDefault()
    submit()
  }
  return element('form', { onsubmit }, ...children)
}
