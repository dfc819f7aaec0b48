import { open, readdir } from 'node:fs/promises'
import { KiB } from './pure/sizes.ts'

export async function linuxProcessIds(): Promise<string[]> {
  return (await readdir('/proc')).filter(name => /^\d+$/.test(name))
}

/** What follows the program's name, which may itself hold blanks and brackets: the state, the parent, the group, … */
export async function readProcessStatus(pid: string): Promise<string[]> {
  const text = await readProcessFile(pid, 'stat')
  return text.slice(text.lastIndexOf(')') + 2).split(' ')
}

/** Empty where the process has ended meanwhile or belongs to another user. */
export function readProcessFile(pid: string, name: string): Promise<string> {
  return readUnsized(`/proc/${pid}/${name}`).catch(() => '')
}

/** Such files don't tell their size, and `readFile` would take 64 KB for each of a machine's hundreds. */
async function readUnsized(path: string): Promise<string> {
  const file = await open(path)
  try {
    const buffer = Buffer.allocUnsafe(4 * KiB)
    let text = ''
    while (true) {
      const { bytesRead } = await file.read(buffer, 0, buffer.length)
      if (bytesRead === 0) return text
      text += buffer.toString('latin1', 0, bytesRead)
    }
  } finally {
    await file.close()
  }
}
