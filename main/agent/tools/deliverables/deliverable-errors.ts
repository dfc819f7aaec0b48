/*
 * Holds the failures that `report_deliverables` can answer with, and builds the results from them.
 * A fixed problem says what is wrong and how to repair it; the inspection adds the path and the
 * step, and the validator adds the position in the list. Failures of the whole call take the same
 * shape, so the model reads one format.
 */
import type { DynamicToolResult } from '../../../../common/runtime/index.ts'
import { toolResult } from '../tool-result.ts'

export interface Problem {
  code: string
  message: string
  hint: string
}

export interface DeliverableError extends Problem {
  /** The position in `paths`; -1 for the whole call. */
  index: number
  /**
   * The path as the model wrote it, so that it can find the entry in its own list.
   */
  inputPath: string
  resolvedPath?: string
  /** The step that failed. */
  operation: 'arguments' | 'context' | 'path' | 'realpath' | 'scope' | 'stat' | 'open' | 'fstat' | 'read' | 'close'
  systemCode?: string
}

const problem = (code: string, message: string, hint: string): Problem => ({ code, message, hint })

/**
 * Two entries can share a code and differ in the hint: `outside` asks for another file, while
 * `moved` asks to check the path and retry.
 */
export const problems = {
  invalidPath: problem(
    'INVALID_PATH',
    '需要本平台的本地文件路径，不支持网址、NUL、空路径或 ~ 展开。',
    '使用有效路径；~ 请替换为绝对路径。',
  ),
  outside: problem(
    'OUTSIDE_ALLOWED_ROOT',
    '文件不在当前项目文件页可打开的范围内。',
    '选择当前任务工作目录内的文件，不会为登记扩大权限。',
  ),
  notAFile: problem('NOT_A_FILE', '目标不是普通文件。', '指向具体普通文件，不支持目录、设备或管道。'),
  openedNoFile: problem('NOT_A_FILE', '打开的目标不是普通文件。', '文件在校验时发生变化，请核实路径。'),
  replaced: problem('READ_FAILED', '文件在打开时发生变化。', '核实文件状态后重试。'),
  moved: problem('OUTSIDE_ALLOWED_ROOT', '文件路径在校验期间发生变化。', '核实实际路径仍在当前任务目录内后重试。'),
}

const accessDenied = problem('ACCESS_DENIED', '当前权限不能读取此文件。', '使用现有授权范围内可读取的文件。')
const readFailed = problem('READ_FAILED', '文件校验或实际读取失败。', '核实文件及存储设备状态后重新提交完整清单。')
/**
 * Keyed by the system code of a failed file operation. Both permission codes lead to the same
 * problem.
 */
const systemProblems: Record<string, Problem> = {
  ENOENT: problem('FILE_NOT_FOUND', '路径或父目录不存在。', '确认文件已生成，核实文件名、父目录和任务工作目录。'),
  ENOTDIR: problem('NOT_A_DIRECTORY', '路径中的某一级不是目录。', '核实父路径并重新提交完整清单。'),
  EACCES: accessDenied,
  EPERM: accessDenied,
  ELOOP: problem('SYMLINK_LOOP', '符号链接循环或校验期间链接发生变化。', '核实链接的实际目标后重新提交。'),
}

/**
 * A code that is not in the table, or no code at all, becomes `readFailed`. The original code is
 * still passed on, so EIO remains visible beside the general message.
 */
export function systemProblem(systemCode: string | undefined): Problem & { systemCode?: string } {
  return { ...(systemProblems[systemCode ?? ''] ?? readFailed), systemCode }
}

/**
 * One flaw is enough to fail the call, and the result says that the earlier list still stands.
 */
export function validationFailure(errors: DeliverableError[]): DynamicToolResult {
  const message = `${errors.length} 个错误，本次未更新交付清单。`
  return toolResult(false, { code: 'DELIVERABLE_VALIDATION_FAILED', message, previousListPreserved: true, errors })
}

export function staleCallFailure(): DynamicToolResult {
  const stale = problem('STALE_CALL', '账号、会话、轮次或请求已失效。', '丢弃此调用，不要在新上下文重放。')
  return validationFailure([{ index: -1, inputPath: '', operation: 'context', ...stale }])
}

export function argumentsFailure(): DynamicToolResult {
  const invalid = problem(
    'INVALID_ARGUMENTS',
    '只允许 paths 字段，须为最多 50 个本地路径字符串的数组。',
    '提交 {"paths":["本地文件路径"]}；空数组可清空清单。',
  )
  return validationFailure([{ index: -1, inputPath: '', operation: 'arguments', ...invalid }])
}
