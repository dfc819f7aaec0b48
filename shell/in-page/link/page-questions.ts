import { agreedStatus, questionPath } from '../../wire/link.ts'
import { createInputBlock } from '../window/input-block.ts'

/** The server takes 16 KiB of address, and a character may become nine bytes of it. */
const longestMessage = 1500

/**
 * Chromium would draw a box of its own beside the shell's, and give up the page when the window is closed under it.
 * A synchronous request holds the page just as still, and shows nothing.
 */
export function replacePageQuestions(): void {
  const blockInput = createInputBlock()

  function ask(type: 'alert' | 'confirm', message: unknown = ''): boolean {
    const query = new URLSearchParams({ type, message: String(message).slice(0, longestMessage) })
    const request = new XMLHttpRequest()
    request.open('GET', `${questionPath}?${query}`, false)
    try {
      request.send()
      return request.status === agreedStatus
    } catch {
      // A question that couldn't be asked wasn't agreed to.
      return false
    } finally {
      blockInput(false)
    }
  }

  window.alert = message => void ask('alert', message)
  window.confirm = message => ask('confirm', message)
}
