/** How much of a file's name stands before its extension. Neither `.env` nor `notes.` has one. */
export function stemLength(name: string): number {
  const dot = name.lastIndexOf('.')
  return dot > 0 && dot < name.length - 1 ? dot : name.length
}
