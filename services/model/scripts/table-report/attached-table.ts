/** The application names each attached file on a line of its own. */
const tableLine = /^用户附件 ("(?:[^"\\]|\\.)*\.[ct]sv")，本地只读输入副本路径：("(?:[^"\\]|\\.)*")$/im

export function findAttachedTable(message: string): { name: string; path: string } | undefined {
  const [, name, path] = tableLine.exec(message) ?? []
  return name && path ? { name: JSON.parse(name), path: JSON.parse(path) } : undefined
}

export const withoutAttachedTables = (message: string): string => message.replaceAll(new RegExp(tableLine, 'gim'), '')
