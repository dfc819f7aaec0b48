// A text area knows only line feeds. Left at that, one key would change every line of a file from another system.

export function asShown(text: string): string {
  return text.replace(/\r\n?/g, '\n')
}

/** A file with mixed line ends gets those of its first line. */
export function withLineEndsOf(original: string, typed: string): string {
  // Spreadsheets on a Mac still write tables with nothing but carriage returns.
  const [lineEnd = '\n'] = /\r?\n/.exec(original) ?? /\r/.exec(original) ?? []
  return typed.replaceAll('\n', lineEnd)
}
