/** Joins class lists. A name given twice keeps its later place. */
export function classNames(...lists: (string | false | undefined)[]): string {
  const names = lists.flatMap(list => (list ? list.split(/\s+/) : [])).filter(Boolean)
  return names.filter((name, index) => names.lastIndexOf(name) === index).join(' ')
}
