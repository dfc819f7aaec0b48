/*
 * Creates the store of the user's own model endpoints and connects it to the app's request
 * handlers. One channel serves the operations and chooses by `kind`, and a second one serves the
 * catalog. The store is also returned, for use without a request.
 */
import { join } from 'node:path'
import { isEnterpriseEdition } from '../../../common/build.ts'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { fetchWithoutRedirects } from '../../../lib/fetch-without-redirects.ts'
import type { Sealer } from '../../../lib/files/sealed-store.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import type { DesktopCore } from '../../core/index.ts'
import { EnterpriseModelStore } from './enterprise-model-store.ts'

interface StartDependencies extends Pick<DesktopCore, 'paths' | 'registerHandler'> {
  sealer: Sealer
}

export function startEnterpriseModels({ paths, sealer, registerHandler }: StartDependencies) {
  const path = join(paths.userData, 'enterprise-model.encrypted')
  const store = new EnterpriseModelStore({ path, sealer, request: fetchWithoutRedirects, newId })

  registerHandler('vrd:enterprise-model', request => {
    // This handler is registered in either edition, so a request in the other one gets a clear
    // error.
    if (!isEnterpriseEdition) throw new DesktopError('FEATURE_UNAVAILABLE', '此安装包不提供本地模型配置。')
    // These fields are still unchecked. The store validates them against the document it reads.
    const { kind, value, id, revision } = fieldsOf(request)
    if (kind === 'read') return store.read()
    if (kind === 'test') return store.test(value)
    if (kind === 'save') return store.save(value)
    if (kind === 'remove' || kind === 'default') return store.change(kind, id, revision)
    throw invalidInput('无效模型配置操作。')
  })
  // Outside the enterprise edition, this function leaves the catalog channel unregistered.
  if (isEnterpriseEdition) registerHandler('vrd:model-catalog', () => store.catalog())
  return { enterpriseModels: store }
}
