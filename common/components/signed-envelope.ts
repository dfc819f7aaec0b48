/** A JSON text in base64, with an Ed25519 signature over its bytes. It is stored as it came, and verified at each use. */
export interface SignedEnvelope {
  keyId: string
  payload: string
  signature: string
}

/** Public keys in PEM form, by their ids. */
export type TrustedKeys = Readonly<Record<string, string>>
