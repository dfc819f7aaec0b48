const textLimit = 4000

type Dialogs = Pick<Window, 'alert' | 'confirm' | 'prompt'>

const toText = (value: unknown) => String(value ?? '').slice(0, textLimit)

/**
 * A web page has no link to the main process. The browser's own dialogs are its only call that blocks until the answer
 * comes, so they carry the question; it arrives at the `answerDialog` rule of the page's partition.
 */
export function replaceWebsiteDialogs(page: Dialogs): void {
  const own = { alert: page.alert.bind(page), confirm: page.confirm.bind(page), prompt: page.prompt.bind(page) }

  function ask(kind: unknown, message?: unknown, value?: unknown): boolean | string | null {
    if (kind === 'confirm') return own.confirm(toText(message))
    if (kind === 'prompt') return own.prompt(toText(message), toText(value))
    if (kind === 'alert') own.alert(toText(message))
    return null
  }

  Object.defineProperty(page, '__vrdWebsiteDialog', { value: ask, enumerable: true })
  page.alert = message => void ask('alert', message)
  page.confirm = message => ask('confirm', message) === true
  page.prompt = (message, value) => {
    const answer = ask('prompt', message, value)
    return typeof answer === 'string' ? answer : null
  }
}
