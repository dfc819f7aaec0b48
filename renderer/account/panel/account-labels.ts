/**
 * Words the version, channel and phone number for the account panel.
 */
const channelLabels = new Map([
  ['internal', '内测'],
  ['qa', 'QA'],
  ['latest', '最新版'],
])

export function versionLabel(version: string | undefined, channel: string | undefined): string {
  return `${version ? `v${version}` : '—'} · ${channelLabels.get(channel ?? '') ?? '稳定版'}`
}

/**
 * 13800000001 becomes 138****0001; seven characters or fewer stay whole.
 */
export function maskPhone(phone: string | null | undefined): string {
  if (!phone) return '未绑定'
  return phone.length > 7 ? `${phone.slice(0, 3)}****${phone.slice(-4)}` : phone
}
