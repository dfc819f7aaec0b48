import { element, styleSheet } from '../element.ts'
import css from './dialog.css?inline'

/** Fills a dialog's window with a title bar and `main`'s content. */
export function drawFrame(title: string, main: HTMLElement, cancel: () => void): void {
  document.title = title
  document.adoptedStyleSheets = [styleSheet(css)]
  main.prepend(element('header', {}, title))
  document.body.replaceChildren(main)
  document.onkeydown = event => {
    if (event.key === 'Escape' && !event.isComposing) cancel()
  }
}
