import { fieldsOf, matches, parseJson } from '../../../lib/pure/records.ts'
import { collaborationRoot } from '../service/requests.ts'
import type { ExpressionPrefs } from './expression-prefs.ts'
import { findSticker, isOfficialPack } from './sticker-pack.ts'

type StickerCatalog = NonNullable<ExpressionPrefs['catalog']>

const freshForMs = 24 * 60 * 60 * 1000

/** Returns nothing while the stored catalogue is fresh, or when the service has no better one. */
export async function refreshStickerCatalog(
  revision: number,
  stored: StickerCatalog | undefined,
): Promise<StickerCatalog | undefined> {
  if (stored && Math.abs(Date.now() - stored.at) < freshForMs) return undefined
  const path = `${collaborationRoot}/sticker-packs`
  const ifNoneMatch = usableTag(stored?.etag)
  const result = await window.desktop.businessRequest({ method: 'GET', path, revision, ifNoneMatch })
  if (!result.ok) return undefined
  const { status, bytes, etag } = result.value
  const at = Date.now()
  if (status === 304) return { at, etag: usableTag(etag) ?? ifNoneMatch, ids: stored?.ids ?? [] }
  const ids = status === 200 ? availableIds(parseJson(new TextDecoder().decode(bytes))) : undefined
  return ids && { at, etag: usableTag(etag), ids }
}

/** The desktop refuses a request with any other tag, such as one that a proxy has weakened. */
function usableTag(etag: string | undefined): string | undefined {
  return matches(etag, /^"[0-9a-f]{64}"$/) ? etag : undefined
}

/** A sticker counts only if the service means the very picture that we ship. */
function availableIds(answer: unknown): string[] | undefined {
  const pack = fieldsOf(answer)
  if (!isOfficialPack(pack) || !Array.isArray(pack.stickers)) return undefined
  return pack.stickers.map(fieldsOf).flatMap(({ sticker_id, sha256, status }) => {
    const shipped = findSticker(sticker_id)
    return shipped && shipped.sha256 === sha256 && status === 'active' ? [shipped.sticker_id] : []
  })
}
