import { randomBytes, type webcrypto } from 'node:crypto'
import {
  bytesToHex,
  deriveResponseKeys,
  EXPORT_LABEL,
  EXPORT_LENGTH,
  encryptChunk,
  HPKE_REQUEST_INFO,
  hexToBytes,
  Identity,
  RESPONSE_NONCE_LENGTH,
} from 'ehbp'
import { AEAD_AES_256_GCM, CipherSuite, encode, KDF_HKDF_SHA256, KEM_DHKEM_X25519_HKDF_SHA256 } from 'hpke'

/**
 * The service's half of the encrypted bodies: opens what a client sealed for this service, and seals what goes back so that
 * only this client can read it. A body is a row of pieces, each behind its length in four bytes.
 */
export interface SealedChannel {
  /** What clients fetch before their first request. It is new at every start. */
  publicKey: Uint8Array
  /** Fails when the body was sealed for another key, or changed on its way. */
  open(encapsulatedKey: string, body: Buffer): Promise<OpenedRequest>
}

export interface OpenedRequest {
  text: string
  /** Goes back beside the answer: with it the client finds the keys to read it. */
  responseNonce: string
  /** Seals the next piece of the answer. */
  seal(piece: Uint8Array): Promise<Uint8Array>
}

export async function openSealedChannel(): Promise<SealedChannel> {
  const identity = await Identity.generate()
  const privateKey = identity.getPrivateKey() as webcrypto.CryptoKey // as all keys of the platform are
  const suite = new CipherSuite(KEM_DHKEM_X25519_HKDF_SHA256, KDF_HKDF_SHA256, AEAD_AES_256_GCM)

  return {
    publicKey: await identity.marshalConfig(),

    async open(encapsulatedKey, body) {
      const key = hexToBytes(encapsulatedKey)
      const context = await suite.SetupRecipient(privateKey, key, { info: encode(HPKE_REQUEST_INFO) })
      const pieces: Uint8Array[] = []
      for (let at = 0; at < body.length; ) {
        const end = at + 4 + body.readUInt32BE(at)
        pieces.push(await context.Open(body.subarray(at + 4, end)))
        at = end
      }

      const nonce = randomBytes(RESPONSE_NONCE_LENGTH)
      const secret = await context.Export(encode(EXPORT_LABEL), EXPORT_LENGTH)
      const keys = await deriveResponseKeys(secret, key, nonce)
      let sealed = 0
      return {
        text: Buffer.concat(pieces).toString('utf8'),
        responseNonce: bytesToHex(nonce),
        async seal(piece) {
          const bytes = await encryptChunk(keys, sealed++, piece)
          const length = Buffer.alloc(4)
          length.writeUInt32BE(bytes.length)
          return Buffer.concat([length, bytes])
        },
      }
    },
  }
}
