import type { SiteAnswer } from '../../../common/browser/index.ts'
import type { PermissionQuestion } from '../../../shell/index.ts'
import type { SiteQuestion } from './site-questions.ts'

const harmlessPermissions = ['fullscreen', 'clipboard-sanitized-write', 'background-sync', 'persistent-storage']

const sitePermissionLabels = new Map([
  ['media', '摄像头或麦克风'],
  ['geolocation', '位置信息'],
  ['notifications', '系统通知'],
  ['clipboard-read', '读取剪贴板'],
  ['display-capture', '屏幕共享'],
  ['local-network-access', '本地网络'],
  ['loopback-network', '本机服务'],
])

/** What the user has granted or refused to each origin, until the browser closes or site data is cleared. */
export class SitePermissions {
  private readonly decisions = new Map<string, boolean>()

  async decide(
    { permission, origin }: PermissionQuestion,
    ask: (question: SiteQuestion) => Promise<SiteAnswer | undefined>,
  ): Promise<boolean> {
    const key = `${origin}|${permission}`
    const known = harmlessPermissions.includes(permission) || this.decisions.get(key)
    if (known !== undefined) return known
    const message = `网站请求权限：${sitePermissionLabels.get(permission) ?? permission}`
    const answer = await ask({ kind: 'permission', origin, message })
    // A question that the user never saw is no decision: a site that asks for two things at once would lose one for good.
    if (answer) this.decisions.set(key, answer.accepted)
    return answer?.accepted ?? false
  }

  forgetAll(): void {
    this.decisions.clear()
  }
}
