// A text area knows only line feeds. Left at that, one key would change every line of a file from Windows.

export function asShown(text: string): string {
  return text.replaceAll('\r\n', '\n')
}

export function withLineEndsOf(original: string, typed: string): string {
  return /^[^\n]*\r\n/.test(original) ? typed.replaceAll('\n', '\r\n') : typed
}
