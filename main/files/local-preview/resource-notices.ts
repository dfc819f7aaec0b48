/*
 * Turns failed resource requests into notices for the user and collects them. The error code comes
 * from the header that the preview server sets, and selects the text; path and kind come from the
 * request. The list keeps what is new, up to a limit, and says whether it changed.
 */
import type { ResourceNotice } from '../../../common/files/index.ts'
import type { SiteRequest, SiteResponse } from '../../../shell/index.ts'
import { errorHeader } from './preview-responses.ts'
import { decodePath } from './resource-rules.ts'

const localPreviewErrorTexts: Record<string, string> = {
  RESOURCE_MISSING: '资源不存在，请检查引用路径或文件是否已生成。',
  ACCESS_DENIED: '没有读取该资源的权限。',
  PATH_BLOCKED: '路径不符合本地预览的安全规则，或指向项目之外。',
  PATH_CHANGED: '资源在读取过程中发生变化，请刷新后重试。',
  TYPE_BLOCKED: '本地预览暂不支持该资源类型。',
  RESOURCE_TOO_LARGE: '该依赖资源超过本地预览的单项大小限制。',
  BUDGET_EXCEEDED: '本次预览的依赖资源读取额度已用完。',
  RESOURCE_BUSY: '同时读取的资源过多，请刷新后重试。',
  ENCODING_UNSUPPORTED: '无法按声明的字符编码读取该资源。',
  LARGE_FILE_CONFIRMATION_REQUIRED: '文件版本已变化，需要重新确认打开大文件。',
  PREVIEW_EXPIRED: '本次预览已失效，请重新打开文件。',
  METHOD_BLOCKED: '本地预览不允许该请求方法。',
  RANGE_INVALID: '请求的文件内容范围无效。',
}

const kinds: Partial<Record<SiteRequest['resourceType'], string>> = {
  image: '图片',
  stylesheet: '样式表',
  script: '脚本',
  font: '字体',
  media: '媒体',
  mainFrame: '页面',
}

/**
 * Matches `{{logo}}`, `${logo}` and `<%= logo %>` in the decoded path.
 */
const templatePlaceholder = /\{\{[^{}]{1,200}\}\}|\$\{[^{}]{1,200}\}|<%[^%]{1,200}%>/
const maxNotices = 100

export function describeResourceFailure(
  { url, resourceType }: Pick<SiteRequest, 'url' | 'resourceType'>,
  { status, headers }: SiteResponse,
): ResourceNotice {
  const encoded = URL.canParse(url) ? new URL(url).pathname.slice(1) : '未知资源'
  // A path that can't be decoded, such as `%E0.txt`, is shown as it was sent.
  const path = (decodePath(encoded) ?? encoded).slice(0, 4096)
  const kind = kinds[resourceType] ?? '资源'
  // The server's 416 response carries no error header, so its code is made up from the status.
  const code = headers?.[errorHeader] ?? (status === 416 ? 'RANGE_INVALID' : 'UNKNOWN')
  // Looked for only when the file is missing, as an existing file may have such a name and fail
  // for another reason.
  const placeholder = status === 404 ? templatePlaceholder.exec(path)?.[0] : undefined
  const reason = placeholder
    ? '该地址可能包含尚未替换的模板占位符。'
    : (localPreviewErrorTexts[code] ?? `读取失败（HTTP ${status}），请检查该资源。`)
  const summary = `${kind}${status === 404 ? '未找到' : '无法读取'}：${placeholder ?? path}，${reason}`
  return { path, kind, status, code, reason, summary }
}

export class ResourceNoticeList {
  readonly items: ResourceNotice[] = []
  truncated = false

  /** Returns whether anything changed. */
  add(notice: ResourceNotice): boolean {
    const { path, code, status } = notice
    // The kind isn't compared, so the same failure of one path as image and as media is listed
    // once.
    if (this.truncated || this.items.some(item => item.path === path && item.code === code && item.status === status)) {
      return false
    }
    if (this.items.length < maxNotices) this.items.push(notice)
    else this.truncated = true
    return true
  }
}
