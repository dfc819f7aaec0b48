import type { ModelAbilities } from '../../../common/account/index.ts'
import type { ModelProtocol } from '../../../common/agent/index.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import type { MemoryModels } from '../../account/index.ts'

/** The model that a runtime is started for, and the way to it. */
export interface ModelSettings extends ModelAbilities {
  url: string
  /** For the gateway, the account's access token. */
  apiKey: string
  model: string
  /** The id under which the window offers an endpoint of the user's own. */
  selectionId?: string
  /** Moves when the user edits that endpoint. */
  configurationRevision?: number
  /** An endpoint of the user's own. Absent for the gateway. */
  transport?: 'direct'
  protocol?: ModelProtocol
  webSearch?: boolean
  apply_patch_tool_type?: 'freeform' | null
  experimental_supported_tools?: string[]
  supports_search_tool?: boolean
  image_files?: { enabled: boolean; credential_mode: 'shared' | 'independent'; allow_shared_retention?: boolean }
  memories?: MemoryModels
  memoryCapabilities?: Record<string, ModelAbilities>
}

export type ImageFilesSettings = Pick<ModelSettings, 'url' | 'apiKey' | 'image_files'>

export const deepSeekOrigin = 'https://api.deepseek.com'

const withoutLastSlash = (url: string) => url.replace(/\/$/, '')

/** The id that the runtime is given. */
export function modelAlias(model: string, direct = false): string {
  return !direct && model === 'deepseek-v4-flash-vision-exp' ? 'deepseek-flash' : model
}

/** The local services stand in for the maker's, so their plain HTTP origin counts when it is the one in use. */
export function isMakerModelGateway(url: string, serviceOrigin: string): boolean {
  return ['/api/model/v1', '/api/test-model/v1'].some(path => withoutLastSlash(url) === serviceOrigin + path)
}

/** Returns whether the provider's file interface may be used for images. */
export function checkImageFilesConfig({ image_files, url }: ImageFilesSettings, serviceOrigin: string): boolean {
  if (image_files === undefined) return false
  const { enabled, credential_mode, allow_shared_retention = false, ...unknown } = fieldsOf(image_files)
  const isWellFormed =
    typeof enabled === 'boolean' &&
    (credential_mode === 'shared' || credential_mode === 'independent') &&
    typeof allow_shared_retention === 'boolean' &&
    Object.keys(unknown).length === 0
  if (!isWellFormed) throw new Error('Invalid image_files configuration')
  if (!enabled) return false
  if (withoutLastSlash(url) !== deepSeekOrigin && !isMakerModelGateway(url, serviceOrigin)) {
    throw new Error('IMAGE_FILES_PROVIDER_NOT_SUPPORTED')
  }
  if (credential_mode === 'shared' && !allow_shared_retention) {
    throw new Error('IMAGE_FILES_SHARED_RETENTION_ACK_REQUIRED')
  }
  return true
}
