/*
 * Signs addresses for single uploads and downloads, and turns a request's address back into the
 * permit it stands for. Nothing is stored for an address: the permit is read from its text, signed
 * again with the same secret and compared with what came. Signing and checking share
 * `signedTarget`, so a change there makes addresses already given out invalid.
 */
import { createHmac, timingSafeEqual } from 'node:crypto'
import { HttpRefusal } from '../http/http-refusal.ts'
import type { ReceivedRequest } from '../http/request.ts'

export const storeHost = 'virelo-drive.cos.local.storage.localhost'

/** All that one signed address allows. */
export interface Permit {
  method: 'GET' | 'PUT'
  objectId: string
  /** Counted from 1. A download has 0 and gets every part. */
  part: number
  sizeBytes: number
  md5: string
  expiresAt: number
}

export function signAddress(permit: Permit, secret: string): string {
  return `https://${storeHost}${signedTarget(permit, secret)}`
}

/** The permit of a request's address. Anything but the very address that was signed, in its time, is refused. */
export function readPermit({ method, path, query }: ReceivedRequest, secret: string, now: number): Permit {
  // `/objects/abc/2` splits into an empty text, `objects`, `abc` and `2`.
  const [, , objectId = '', part] = path.split('/')
  if (method !== 'GET' && method !== 'PUT') throw badSignature()
  // Nothing here is proven yet. Odd spellings fail the comparison below, since `02` is written
  // back as `2` and a missing part as `NaN`.
  const permit: Permit = {
    method,
    objectId,
    part: Number(part),
    sizeBytes: Number(query.get('length')),
    md5: query.get('md5') ?? '',
    expiresAt: Number(query.get('expires')),
  }
  const given = Buffer.from(`${path}?${query}`)
  const signed = Buffer.from(signedTarget(permit, secret))
  // `timingSafeEqual` throws on buffers of unequal length, so the lengths are compared first.
  if (given.length !== signed.length || !timingSafeEqual(given, signed)) throw badSignature()
  // Checked after the signature, so the time is the one that was signed. An address is already
  // refused in the very millisecond it names.
  if (permit.expiresAt <= now) throw new HttpRefusal(403, 'ADDRESS_EXPIRED', 'This address has expired')
  return permit
}

function signedTarget({ method, objectId, part, sizeBytes, md5, expiresAt }: Permit, secret: string): string {
  const query = new URLSearchParams({ length: String(sizeBytes), md5, expires: String(expiresAt) })
  const target = `/objects/${objectId}/${part}?${query}`
  // The method is signed though the address doesn't show it, so an address for a download can't be
  // used to upload.
  return `${target}&signature=${createHmac('sha256', secret).update(`${method} ${target}`).digest('hex')}`
}

function badSignature(): HttpRefusal {
  return new HttpRefusal(403, 'SIGNATURE_INVALID', 'This address was not signed for this request')
}
