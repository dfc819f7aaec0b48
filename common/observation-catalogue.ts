import { MiB } from '../lib/pure/sizes.ts'
import { telemetryEventNames } from './updates/telemetry-rules.ts'

const place = ['module', 'stage', 'reason_code']
const turn = ['conversation_id', 'turn_id']
const file = ['file_type', 'size_bucket']
const auth = [...place, 'route', 'cancel_reason', 'http_status']
const preview = [...place, ...file, 'conversation_id', 'fingerprint']
const browserTool = [
  'module',
  ...turn,
  'tool_call_id',
  'actor_id',
  'tab_id',
  'logical_action_id',
  'initial_error_code',
  'browser_tool',
  'browser_action',
  'browser_phase',
  'dispatch_state',
  'attempt',
  'recovery_count',
  'control_epoch',
  'ledger_inflight',
  'ledger_cached',
  'ledger_bytes',
  'dropped_events',
]

/** Each event, with the attributes that may travel. */
const events: Record<string, readonly string[]> = {
  'app.start': [],
  'app.unclean_exit_detected': [],
  'auth.submit': auth,
  'auth.result': auth,
  'auth.profile': auth,
  'auth.credentials': auth,
  'network.request.result': [
    ...place,
    'endpoint',
    'method',
    'attempt',
    'account_changed',
    'cancel_reason',
    'http_status',
  ],
  'client.error': [...place, ...turn, 'source', 'fingerprint'],
  'desktop.metric': [...place, ...turn, 'name', 'tool_type', 'fingerprint'],
  'diagnostic.report.created': ['source'],
  'preview.ready': preview,
  'preview.failed': preview,
  'image.reference.result': [...place, ...turn, ...file, 'fingerprint'],
  'agent.turn.result': [...place, ...turn],
  'runtime.exit': [...place, ...turn, 'expected', 'exit_code'],
  'runtime.rpc.result': [...place, ...turn, 'method'],
  'tool.call.result': [...place, ...turn, 'tool_type', 'tool_call_id', 'exit_code'],
  'browser.tool.started': browserTool,
  'browser.tool.result': browserTool,
  'browser.recovery': [
    'module',
    'conversation_id',
    'actor_id',
    'recovery_action',
    'control_epoch',
    'question_id',
    'revision',
  ],
}

const attributeEnums: Record<string, readonly string[]> = {
  name: telemetryEventNames,
  source: ['main', 'renderer', 'manual'],
  file_type: ['image', 'pdf', 'office', 'html', 'other'],
  cancel_reason: ['account_changed', 'navigation', 'timeout', 'unknown'],
}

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

/** All that an observation may say. What doesn't stand here never leaves the computer. */
export const observationCatalogue = {
  events: new Map(Object.entries(events)),
  attribute_enums: new Map(Object.entries(attributeEnums)),
  route_words: routeWords,
  anonymous_events: new Set([
    'app.start',
    'app.unclean_exit_detected',
    'client.error',
    'auth.submit',
    'auth.result',
    'auth.profile',
    'auth.credentials',
  ]),
  limits: { queue_bytes: 20 * MiB },
}
