import { withoutQuery } from '../allow-list/path-patterns.ts'

/** The fixed words of the services' paths. Whatever else stands in a path may be an id or a name. */
const routeWords = new Set(
  `abort acl acl-candidates actions activity-points activity-rewards agent-record agent-text answer-feedback api archive
  assets attachment-publication attachments audit auth avatar avatar-selection batch-move benefits billing bootstrap
  cancel capabilities cards catalog changes checkout children claim claims close cloud-computers code codes
  collaboration comments complete computers content content-ticket context conversation-features conversation-files
  current decision delete direct direct-conversations direct-file-grants direct-forward-batches direct-messages
  direct-record download drive fetch files finalize folder folders forward-batches forward-source friend-requests
  friends group images invitations invoice invoices journal-directory ledger legacy-results library-copies library-copy
  library-objects library-source lifecycle limits literature local-files me media-leases messages migrations model move
  multipart nested next node nodes notices notifications object-refs occurrences operations orders parts payments
  placements plans preferences preflight prepare preview principals projects proposals publication publish
  publish-attachment purge_all query reaction read-cursor recall reconcile recycle recycled redeem redemptions referrals
  renew reparse research-group-member-candidates research-groups research-messages reset-password restore restore_all
  results revoke runs search send-reset-sms sessions shares shutdown snapshot snapshots source states status
  sticker-packs submissions subscriptions targets task-inputs task-submissions tasks tools transfers unread-summary
  update-profile upload-avatar uploads usage v1 version versions workspace`.split(/\s+/),
)

/** A path as diagnostics may show it: without its query and its ids. */
export function normalizeEndpoint(path: string): string {
  return withoutQuery(path)
    .split('/')
    .map(segment => (segment === '' || routeWords.has(segment) ? segment : ':id'))
    .join('/')
}
