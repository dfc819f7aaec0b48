/*
 * Tries an unpacked build before it may be installed: its signature where the platform has a
 * command for that, then its version, then a real conversion. The signature comes first, since the
 * later steps run the program. Any failure is thrown, and the caller gives up the build.
 */
import { join } from 'node:path'
import { DesktopError } from '../../../common/errors/index.ts'
import { runProgram } from '../../../lib/run-program.ts'
import { signatureCommand, versionCommand } from './office-commands.ts'
import { OfficeConverter } from './office-converter.ts'
import type { OfficeComponentDescriptor } from './office-descriptor.ts'

const testDocument = Buffer.from(String.raw`{\rtf1\ansi VRD Office preview health check.}`)

export async function checkOfficeHealth(descriptor: OfficeComponentDescriptor, folder: string, signal: AbortSignal) {
  const { platform, executable, libreOfficeVersion } = descriptor
  const path = join(folder, executable)
  const signature = signatureCommand(platform, folder)
  if (signature) await runProgram(...signature, { timeoutMs: 60_000, signal })
  const version = await runProgram(...versionCommand(platform, path), { timeoutMs: 30_000, signal })
  if (!version.includes(libreOfficeVersion)) throw new DesktopError('OFFICE_HEALTH', 'Office 组件版本检查失败。')
  const converter = new OfficeConverter({
    folder: join(folder, 'conversion'),
    // The build belongs to the running installation alone, so there is no lock to take and nothing
    // to release.
    acquire: async () => ({ path, signal, async release() {} }),
  })
  const pdf = await converter.convert('health.rtf', testDocument)
  // The converter returns whatever the program wrote, so the first five bytes are compared with
  // the mark that begins a PDF.
  if (pdf.toString('latin1', 0, 5) !== '%PDF-') throw new DesktopError('OFFICE_HEALTH', 'Office 组件转换检查失败。')
}
