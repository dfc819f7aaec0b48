/*
 * Reads the agreement versions, one agreement's text and the avatar list from the service. Each
 * request goes through one reader that attaches the account's abort signal. Agreement answers are
 * checked before they are returned, while the avatar list is handed on as received and is checked
 * only when an id has to be confirmed.
 */
import {
  type AgreementVersions,
  type AvatarLibrary,
  avatarLibrarySchema,
  type LegalDocument,
  type LegalDocumentKey,
} from '../../../common/account/index.ts'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { isRecord } from '../../../lib/pure/records.ts'
import type { AccountClient } from '../session/account-client.ts'
import type { AuthTransport } from '../session/auth-transport.ts'
import { isAgreementVersion } from './sign-in-rules.ts'

/** What the registration form shows before there is an account: the legal documents and the avatars. */
export class RegistrationMaterials {
  constructor(
    private readonly account: AccountClient,
    private readonly transport: AuthTransport,
  ) {}

  async registrationAgreements(): Promise<AgreementVersions> {
    const { documents } = await this.read('/v1/legal/documents')
    if (!Array.isArray(documents)) throw new DesktopError('INVALID_SERVICE', '注册协议目录暂不可用。')
    return {
      user_service: effectiveVersion(documents, 'user-service'),
      privacy: effectiveVersion(documents, 'privacy'),
    }
  }

  async registrationDocument(key: unknown): Promise<LegalDocument> {
    // The key becomes part of the route, so only these two literals may pass; '../../auth/me'
    // would lead elsewhere.
    if (key !== 'user-service' && key !== 'privacy') throw invalidInput('无效的协议。')
    const { title, version, content_markdown: content } = await this.read(`/v1/legal/documents/${key}`)
    if (!isFilled(title) || !isFilled(version) || !isFilled(content)) {
      throw new DesktopError('INVALID_SERVICE', '协议内容暂不可用。')
    }
    return { title, version, content }
  }

  avatarLibrary(): Promise<AvatarLibrary> {
    return this.read('/auth/avatar-library')
  }

  async requireSelectableAvatar(id: string): Promise<void> {
    const { schema_version, items } = await this.avatarLibrary()
    // Another schema version, or a list that isn't an array, counts as empty, so every id is then
    // refused.
    const offered = schema_version === avatarLibrarySchema && Array.isArray(items) ? items.filter(isRecord) : []
    // An avatar without the selectable field is offered; only an explicit false withdraws it.
    if (!offered.some(item => item.id === id && item.selectable !== false)) {
      throw invalidInput('头像库已变更，请重新选择或使用随机头像。')
    }
  }

  private read(route: string): Promise<Record<string, unknown>> {
    return this.transport.json(route, { signal: this.account.signal })
  }
}

function effectiveVersion(documents: unknown[], key: LegalDocumentKey): string {
  // Other states are skipped: with a draft 9 listed before an effective 2, the result is 2.
  const version = documents.filter(isRecord).find(entry => entry.key === key && entry.status === 'effective')?.version
  if (!isAgreementVersion(version)) throw new DesktopError('INVALID_SERVICE', '注册协议暂不可用，请稍后重试。')
  return version
}

function isFilled(value: unknown): value is string {
  return typeof value === 'string' && value !== ''
}
