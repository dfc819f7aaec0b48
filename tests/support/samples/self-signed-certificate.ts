/*
 * Assembles an X.509 certificate by hand from nested DER values and signs it with a key pair made
 * on each call. `der` encodes one value, the small helpers name its common kinds, and
 * `selfSignedCertificate` puts the claims together, signs exactly those bytes and returns key and
 * certificate as PEM.
 */
import { generateKeyPairSync, sign, X509Certificate } from 'node:crypto'

const ecdsaWithSha256 = '2a8648ce3d040302'
const commonName = '550403'
const subjectAltName = '551d11'

/** One DER value: its tag, its length and its content. */
function der(tag: number, ...content: (Uint8Array | string)[]): Buffer {
  const bytes = Buffer.concat(content.map(part => Buffer.from(part)))
  const { length } = bytes
  // 200 bytes give 81 c8 and 300 give 82 01 2c; below 128 the length is a single byte. Two length
  // bytes reach to 65,535.
  const longForm = length < 0x100 ? [0x81, length] : [0x82, length >> 8, length & 0xff]
  return Buffer.concat([Buffer.from([tag, ...(length < 0x80 ? [length] : longForm)]), bytes])
}

const sequence = (...items: Uint8Array[]) => der(0x30, ...items)
const objectId = (hex: string) => der(0x06, Buffer.from(hex, 'hex'))
/**
 * One signed byte, so the value must lie between 0 and 127.
 */
const integer = (value: number) => der(0x02, Uint8Array.of(value))

/** A fresh key and certificate for 127.0.0.1, so that no private key has to lie in the repository. */
export function selfSignedCertificate(): { key: string; cert: string } {
  const { publicKey, privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' })
  const algorithm = sequence(objectId(ecdsaWithSha256))
  const name = sequence(der(0x31, sequence(objectId(commonName), der(0x0c, 'test'))))
  const validity = sequence(der(0x17, '200101000000Z'), der(0x18, '99991231235959Z'))
  const loopback = sequence(objectId(subjectAltName), der(0x04, sequence(der(0x87, Uint8Array.of(127, 0, 0, 1)))))
  const version3 = der(0xa0, integer(2))
  const key = publicKey.export({ type: 'spki', format: 'der' })
  // `name` stands for both issuer and subject, which is what makes the certificate self-signed.
  const claims = sequence(version3, integer(1), algorithm, name, validity, name, key, der(0xa3, sequence(loopback)))
  // The leading zero is the bit string's count of unused bits.
  const signature = der(0x03, Uint8Array.of(0), sign('sha256', claims, privateKey))
  return {
    key: privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
    cert: new X509Certificate(sequence(claims, algorithm, signature)).toString(),
  }
}
