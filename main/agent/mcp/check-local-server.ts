/*
 * Validates two values of unknown type as a Python interpreter and a repository folder. Both go
 * through the same resolver, one after the other, so a bad interpreter is reported before the
 * repository is looked at. Only resolved paths reach the file checks and the caller. Every refusal
 * carries one error code and differs in its message.
 */
import { realpath, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { DesktopError } from '../../../common/errors/index.ts'
import { isTextBetween } from '../../../lib/pure/records.ts'

const refusals = {
  python: { malformed: '请选择有效的 Python 可执行文件。', missing: 'Python 可执行文件不存在或无法访问。' },
  repository: { malformed: '请选择有效的本地 MCP 仓库目录。', missing: '本地 MCP 仓库不存在或无法访问。' },
}

const invalidServer = (message: string) => new DesktopError('MCP_LOCAL_INVALID', message)

/** Returns the real paths of an interpreter and of a repository that holds the server. */
export async function checkLocalServer(givenPython: unknown, givenRepository: unknown) {
  const python = await resolvePath(givenPython, 'python')
  const repository = await resolvePath(givenRepository, 'repository')
  if (!(await isFile(python)) || !(await isFile(join(repository, 'services/local_mcp/__main__.py')))) {
    throw invalidServer('请选择包含 services/local_mcp/__main__.py 的仓库和可用的 Python 文件。')
  }
  return { python, repository }
}

async function resolvePath(path: unknown, role: keyof typeof refusals): Promise<string> {
  // Spaces alone are refused, as is a control character such as a newline, but spaces around a
  // path are kept.
  if (!isTextBetween(path, 1, 4096) || !path.trim() || [...path].some(character => character < ' ')) {
    throw invalidServer(refusals[role].malformed)
  }
  return realpath(path).catch(() => {
    throw invalidServer(refusals[role].missing)
  })
}

function isFile(path: string): Promise<boolean> {
  // A failing stat counts as no file, so a folder and a missing file get the same refusal.
  return stat(path).then(
    status => status.isFile(),
    () => false,
  )
}
