/** What of the clipboard's text belongs into the message, when files are pasted with it. Mostly it only names them. */
export function textBesideFiles(text: string, fileNames: string[]): string {
  const line = text.trim()
  const namesFile = (name: string) => line === name || line.endsWith(`/${name}`) || line.endsWith(`\\${name}`)
  const isFileName = !/[\r\n]/.test(line) && fileNames.some(namesFile)
  return isFileName || line.startsWith('data:image/') || line.startsWith('file://') ? '' : text
}
