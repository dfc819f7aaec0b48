import { afterThePage } from './after-the-page.ts'
import { isMac } from './platform.ts'

const editingKey = /^(Arrow.+|Home|End|Backspace|Delete|Insert|Enter|[acvxyz])$/i
const editingKeyWithShift = /^(Arrow.+|Home|End|Enter|[vz])$/i
const browserKey = /^(F\d+|Browser.+)$/

function isBrowserShortcut({ key, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent): boolean {
  // Where the window manager leaves this key to the window, Chromium takes it as the close button.
  if (altKey && key === 'F4') return false
  // Shift+Escape opens the task manager.
  if (browserKey.test(key) || (shiftKey && key === 'Escape')) return true
  // On macOS, Option types characters and Control moves the caret.
  if (isMac ? !metaKey : !ctrlKey && !metaKey && !altKey) return false
  return altKey || !(shiftKey ? editingKeyWithShift : editingKey).test(key)
}

/** Keeps the browser's shortcuts and zoom from the user. The page's own listeners get each key untouched. */
export function stopBrowserShortcuts(): void {
  afterThePage('keydown', event => {
    if (!event.getModifierState('AltGraph') && isBrowserShortcut(event)) event.preventDefault()
  })
  // A guest page ignores a wheel listener that is added before it has loaded.
  addEventListener('load', () => {
    addEventListener('wheel', event => event.ctrlKey && event.preventDefault(), { capture: true, passive: false })
  })
}

export function onQuitKey(quit: () => void): void {
  const hear = ({ isTrusted, repeat, key, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent) => {
    const isQuitKey = key.toLowerCase() === 'q' && (isMac ? metaKey : ctrlKey) && !altKey && !shiftKey
    if (isQuitKey && isTrusted && !repeat) quit()
  }
  addEventListener('keydown', hear, { capture: true })
}
