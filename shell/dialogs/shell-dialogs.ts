/*
 * Answers with the number of a pressed button or with chosen paths. Message boxes are drawn in a
 * window of the shell. A file request goes to the system's dialog first; when that gives no
 * answer, files are picked through the live page, and a folder or a save path through a
 * `PathChooser` in a window. A window that closes early counts as cancelled.
 */
import { pathsOfFiles } from '../chromium/file-paths.ts'
import type { Dialogs, MessageBoxOptions, OpenDialogOptions, SaveDialogOptions } from '../interface/dialogs.ts'
import type { FileDialogRequest, OperatingSystem } from '../systems/operating-system.ts'
import type { WindowHolder } from '../window/window-holder.ts'
import type { PageQuestion } from '../window/window-page.ts'
import { words } from '../wire/words.ts'
import type { DialogHost } from './dialog-host.ts'
import type { DialogWindow } from './dialog-window.ts'
import { allowedExtensions } from './folder-listing.ts'
import { PathChooser } from './path-chooser.ts'

/**
 * The height is only the first one, since the box is fitted to its content.
 */
const messageBox = { width: 440, height: 180 }
const tallestMessageBox = 560
const pathChooser = { width: 640, height: 480 }

interface ShellDialogsDependencies {
  name: string
  host: DialogHost
  system: OperatingSystem
  holder: WindowHolder
}

export class ShellDialogs implements Dialogs {
  constructor(private readonly dependencies: ShellDialogsDependencies) {}

  async showMessageBox(options: MessageBoxOptions): Promise<number> {
    const { type, title = this.dependencies.name, message, detail = '', buttons = [words.ok] } = options
    const { defaultId = 0, cancelId = 0, signal } = options
    const view = { type, title, message, detail, buttons, defaultId, cancelId }
    const talk = async (dialog: DialogWindow) => {
      // Drawing gives the content's height: 300 is taken as it is, 900 is cut to 560. The fitting
      // has to come before `fixSize`.
      await dialog.fitHeight(Math.min(await dialog.helper.call('drawMessageBox', view), tallestMessageBox))
      await dialog.helper.call('fixSize')
      return dialog.helper.call('pressedButton')
    }
    // Button 0 is an answer too, so only a missing result may become `cancelId`.
    return (await this.dependencies.host.inWindow(messageBox, talk, signal)) ?? cancelId
  }

  showOpenDialog(options: OpenDialogOptions): Promise<string[]> {
    return this.choose(options)
  }

  async showSaveDialog(options: SaveDialogOptions): Promise<string | undefined> {
    const [path] = await this.choose({ ...options, kind: 'save' })
    return path
  }

  /** Stands in for the page's own `alert`, `confirm` and unload question, which would name its internal address. */
  async askForPage({ type, message, signal }: PageQuestion): Promise<boolean> {
    if (type === 'reload') return this.warn(words.reloadQuestion, words.reload, words.unsavedChanges, signal)
    // With a single button, a press and a closed window both give 0, so an alert is answered with
    // `true` either way.
    if (type === 'alert') return (await this.showMessageBox({ type: 'info', message, signal })) === 0
    const buttons = [words.cancel, words.ok]
    return (await this.showMessageBox({ type: 'question', message, buttons, defaultId: 1, signal })) === 1
  }

  /**
   * Consent is button 1, while the default and the cancel button both stay at 0. A closed window
   * therefore never consents.
   */
  private async warn(message: string, consent: string, detail?: string, signal?: AbortSignal): Promise<boolean> {
    const buttons = [words.cancel, consent]
    return (await this.showMessageBox({ type: 'warning', message, detail, buttons, signal })) === 1
  }

  private async choose(request: FileDialogRequest): Promise<string[]> {
    const { host, system, holder } = this.dependencies
    // `undefined` leads on to the shell's own ways of choosing. An empty list is an answer and
    // ends the matter.
    const chosen = await host.modal(async () => system.showFileDialog?.(request, await holder.nativeOnScreen()))
    return chosen ?? (request.kind === 'file' ? this.chooseWithInput(request) : this.chooseWithOwnDialog(request))
  }

  private async chooseWithInput({ filters = [], multiple = false }: OpenDialogOptions): Promise<string[]> {
    const { session, helper } = this.dependencies.holder.livePage()
    const files = await helper.callForObject('chooseFiles', allowedExtensions(filters).join(), multiple)
    // Files without a path come as empty text and are left out.
    return (await pathsOfFiles(session, files)).filter(Boolean)
  }

  private async chooseWithOwnDialog(request: FileDialogRequest): Promise<string[]> {
    const path = await this.dependencies.host.inWindow(pathChooser, ({ helper }) =>
      new PathChooser(request, {
        ask: view => helper.call('askPathChooser', view),
        // This opens a second window while the chooser still stands. The host counts both, so the
        // main window stays blocked until the last is gone.
        mayReplace: name => this.warn(words.replaceQuestion(name), words.replace),
      }).run(),
    )
    return path ? [path] : []
  }
}
