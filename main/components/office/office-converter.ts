import { isUtf8 } from 'node:buffer'
import { access, mkdir, rm, writeFile } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { DesktopError } from '../../../common/errors/index.ts'
import { readFileBounded } from '../../../lib/files/read-bounded.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import { runProgram } from '../../../lib/run-program.ts'
import { officeFormatOf } from '../../files/index.ts'
import { conversionCommand } from './office-commands.ts'

/** The entry program, held for one conversion. */
export interface OfficeLease {
  path: string
  signal: AbortSignal
  release(): Promise<void>
}

interface ConverterDependencies {
  /**
   * Exists only during a conversion. It must lie where no sandboxed command can write: such a command could put a link
   * in the document's place, and have its own bytes written to wherever that leads.
   */
  folder: string
  acquire(): Promise<OfficeLease>
  timeoutMs?: number
}

const wholly = { recursive: true, force: true, maxRetries: 3 }
const tab = 9
/** The converter's own numbers. */
const encodings = { utf8: 76, gb18030: 85 }

/** No macro runs, and no linked content is updated. */
const lockedDownSettings = `<?xml version="1.0" encoding="UTF-8"?>
<oor:items xmlns:oor="http://openoffice.org/2001/registry">
<item oor:path="/org.openoffice.Office.Common/Security/Scripting"><prop oor:name="MacroSecurityLevel" oor:op="fuse"><value>3</value></prop></item>
<item oor:path="/org.openoffice.Office.Common/Load"><prop oor:name="UpdateMode" oor:op="fuse"><value>0</value></prop></item>
</oor:items>
`

/** Turns Office documents into PDFs, one after the other, each in a profile that is thrown away. */
export class OfficeConverter {
  private readonly queue = new SerialQueue()

  constructor(private readonly dependencies: ConverterDependencies) {}

  /** @param check Throws when the result is no longer wanted. */
  convert(name: string, bytes: Uint8Array, check: () => void = () => {}): Promise<Buffer> {
    return this.queue.run(async () => {
      check()
      if (!officeFormatOf(name)) throw new DesktopError('FORMAT', '不支持的 Office 格式。')
      const lease = await this.dependencies.acquire()
      try {
        check()
        await access(lease.path).catch(throwUnavailable)
        const pdf = await this.run(lease, extname(name).toLowerCase(), bytes).catch(throwFailed)
        check()
        return pdf
      } finally {
        await lease.release()
      }
    })
  }

  private async run({ path: program, signal }: OfficeLease, extension: string, bytes: Uint8Array): Promise<Buffer> {
    const { folder, timeoutMs = 120_000 } = this.dependencies
    // A crash may have left the last one.
    await rm(folder, wholly)
    try {
      const profile = join(folder, 'profile')
      const document = join(folder, `document${extension}`)
      await mkdir(join(profile, 'user'), { recursive: true, mode: 0o700 })
      await writeFile(join(profile, 'user/registrymodifications.xcu'), lockedDownSettings, { mode: 0o600 })
      await writeFile(document, bytes, { mode: 0o600 })
      const importFilter = extension === '.xls' ? textTableFilter(bytes) : undefined
      const conversion = { program, folder, document, profileUrl: pathToFileURL(profile).href, importFilter }
      const own = { HOME: folder, TMPDIR: folder, TEMP: folder, TMP: folder, PYTHONDONTWRITEBYTECODE: '1' }
      const env = { ...process.env, ...own }
      await runProgram(...conversionCommand(process.platform, conversion), { env, timeoutMs, signal })
      // For a damaged document too the converter reports success, and writes nothing.
      return await readFileBounded(join(folder, 'document.pdf'), Number.POSITIVE_INFINITY)
    } finally {
      await rm(folder, wholly)
    }
  }
}

/**
 * Sequencing tools name their tab-separated tables like a workbook. The converter takes those for text, but doesn't know
 * what separates the columns: `chr1` and `3094868` would run together. Tables of HTML or XML it reads by itself.
 */
function textTableFilter(bytes: Uint8Array): string | undefined {
  const isMarkup = () => new TextDecoder().decode(bytes.subarray(0, 1000)).trimStart().startsWith('<')
  if (!bytes.includes(tab) || bytes.includes(0) || isMarkup()) return undefined
  const quote = 34
  const encoding = isUtf8(bytes) ? encodings.utf8 : encodings.gb18030
  return `Text - txt - csv (StarCalc):${tab},${quote},${encoding}`
}

function throwUnavailable(): never {
  throw new DesktopError('OFFICE_UNAVAILABLE', 'Office 预览组件不可用，请在应用中的插件页面重新校验或安装。')
}

function throwFailed(cause: unknown): never {
  const message = 'Office 预览转换未完成：文件可能损坏、加密或过于复杂。可以使用默认应用打开原文件。'
  throw new DesktopError('OFFICE_PREVIEW_FAILED', message, undefined, { cause })
}
