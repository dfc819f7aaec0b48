const linkKeptMs = 1000

/** Hands the file to the window's own download, which asks where it goes. */
export function offerDownload(file: Blob, name: string): void {
  const href = URL.createObjectURL(file)
  const link = document.createElement('a')
  link.href = href
  link.download = name
  link.click()
  // Not a timer of a view: the link must be released also when that has closed.
  setTimeout(() => URL.revokeObjectURL(href), linkKeptMs)
}
