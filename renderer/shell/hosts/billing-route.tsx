/*
 * Loads the billing page lazily and passes it the account's revision, or 0 without one.
 */
import { loadBillingPage } from '../../account/index.ts'
import type { PageProps } from '../page-props.ts'
import { lazyPage } from '../root/lazy-page.tsx'

const BillingPage = lazyPage(loadBillingPage)

export function BillingRoute({ snapshot }: PageProps) {
  return <BillingPage revision={snapshot.account.revision ?? 0} />
}
