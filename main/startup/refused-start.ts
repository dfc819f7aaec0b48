import { rmSync } from 'node:fs'
import { mkdtemp } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type ShellOptions, startShell } from '../../shell/index.ts'
import { findDiskAdvice, requireWritableFolder } from '../core/index.ts'

/** Ends a process whose shell couldn't start, and tells the user what to do where the disk was the cause. */
export async function endRefusedStart(options: ShellOptions, failure: unknown): Promise<void> {
  const advice = findDiskAdvice(failure)
  if (!advice) process.exit(1)
  console.error(advice)

  // Who started the application by its icon sees no console. Where no box can be shown, that line is all.
  const shell = await startPassingShell(options).catch(() => undefined)
  if (!shell) process.exit(1)
  const detail = `${advice}\n数据目录：${options.userDataFolder}`
  await shell.dialogs
    .showMessageBox({ type: 'warning', message: 'Virelo 无法启动', detail, buttons: ['退出'] })
    .catch(() => {})
  shell.app.exit(1)
}

/** A shell on a folder that goes with this process. The session's own folder lies in memory, so it has room. */
async function startPassingShell(options: ShellOptions) {
  const place = process.env.XDG_RUNTIME_DIR || tmpdir()
  await requireWritableFolder(place)
  const userDataFolder = await mkdtemp(join(place, 'virelo-'))
  process.on('exit', () => rmSync(userDataFolder, { recursive: true, force: true, maxRetries: 5 }))
  // Chromium keeps a socket among the temporary files, which may lie on the disk that is full.
  process.env.TMPDIR = place
  return startShell({ ...options, userDataFolder })
}
