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
  type ResponseKeyMaterial,
} from 'ehbp'
import { AEAD_AES_256_GCM, CipherSuite, encode, KDF_HKDF_SHA256, KEM_DHKEM_X25519_HKDF_SHA256 } from 'hpke'

/**
 * The service's side of the encryption between the program and the AI service. It decrypts the body of a request, and
 * encrypts the response so that only the sender of the request can read it. A body consists of encrypted pieces. The
 * four bytes before each piece contain its length.
 */
export interface EncryptedChannel {
  /** Clients fetch this key before their first request. It is new after each start of the service. */
  publicKey: Uint8Array
  /** Decrypts a request. Fails if the body was encrypted for another key, or was changed on its way. */
  decrypt(encapsulatedKey: string, body: Buffer): Promise<DecryptedRequest>
}

export interface DecryptedRequest {
  text: string
  /** Sent in a header of the response. The client needs it to calculate the keys for decrypting the response. */
  responseNonce: string
  /** Encrypts a piece of the response. The pieces must be encrypted in the order in which they are sent. */
  encrypt(piece: Uint8Array): Promise<Uint8Array>
}

export async function createEncryptedChannel(): Promise<EncryptedChannel> {
  const identity = await Identity.generate()
  const privateKey = identity.getPrivateKey() as webcrypto.CryptoKey // in Node.js, it always has this type
  const suite = new CipherSuite(KEM_DHKEM_X25519_HKDF_SHA256, KDF_HKDF_SHA256, AEAD_AES_256_GCM)

  return {
    publicKey: await identity.marshalConfig(),

    async decrypt(encapsulatedKey, body) {
      const clientKey = hexToBytes(encapsulatedKey)
      const context = await suite.SetupRecipient(privateKey, clientKey, { info: encode(HPKE_REQUEST_INFO) })
      const pieces: Uint8Array[] = []
      for (const encryptedPiece of splitIntoPieces(body)) pieces.push(await context.Open(encryptedPiece))

      const nonce = randomBytes(RESPONSE_NONCE_LENGTH)
      const secret = await context.Export(encode(EXPORT_LABEL), EXPORT_LENGTH)
      const responseKeys = await deriveResponseKeys(secret, clientKey, nonce)
      return {
        text: Buffer.concat(pieces).toString('utf8'),
        responseNonce: bytesToHex(nonce),
        encrypt: createResponseEncryptor(responseKeys),
      }
    },
  }
}

/** Returns a function that encrypts the pieces of a response. Encrypt them in the order in which they are sent. */
function createResponseEncryptor(keys: ResponseKeyMaterial): DecryptedRequest['encrypt'] {
  let pieceNumber = 0
  return async (piece) => {
    const encrypted = await encryptChunk(keys, pieceNumber++, piece)
    const length = Buffer.alloc(LENGTH_BYTES)
    length.writeUInt32BE(encrypted.length)
    return Buffer.concat([length, encrypted])
  }
}

/** The length of each piece is sent before the piece, as a number with this many bytes. */
const LENGTH_BYTES = 4

function* splitIntoPieces(body: Buffer): Generator<Buffer> {
  let end = 0
  while (end < body.length) {
    const start = end + LENGTH_BYTES
    end = start + body.readUInt32BE(end)
    yield body.subarray(start, end)
  }
}
