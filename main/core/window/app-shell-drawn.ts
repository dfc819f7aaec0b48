import type { MainWindow } from '../../../shell/index.ts'

const waitForAppShell = `new Promise(resolve => {
  const observer = new MutationObserver(check)
  function check() {
    if (!document.querySelector('[data-testid=app-shell]:has(main):has(.sidebar)')) return
    observer.disconnect()
    resolve(true)
  }
  observer.observe(document, { childList: true, subtree: true })
  check()
})`

/** Waits, however long it takes, until the page has drawn the application's frame. False when the page goes first. */
export async function appShellDrawn(window: MainWindow): Promise<boolean> {
  return (await window.evaluate(waitForAppShell).catch(() => false)) === true
}
