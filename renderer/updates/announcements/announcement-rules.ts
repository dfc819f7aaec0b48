import type { Announcement } from '../../../common/updates/index.ts'

export function listed(items: Announcement[], presentation: 'banner' | 'inbox_only'): Announcement[] {
  return items.filter(item => item.presentation === presentation && item.receipt_state !== 'dismissed')
}

/** The slash matters: without it an allowed host could be the beginning of another's name. */
export function findOpenableLink({ kind, value }: Announcement['cta'], hosts: readonly string[]): string | undefined {
  return kind === 'url' && hosts.some(host => value?.startsWith(`https://${host}/`)) ? value : undefined
}
