interface TokenClaims {
  userId: string | null
  /** Seconds since 1970. Null if the token has no expiry time. */
  expiresAt: number | null
}

/** Reads a token's user and expiry time. The signature isn't checked, so never use the result to grant access. */
export function readTokenClaims(token: string): TokenClaims {
  const payload = parseTokenPayload(token)
  return {
    userId: typeof payload.sub === 'string' ? payload.sub : null,
    expiresAt: typeof payload.exp === 'number' ? payload.exp : null,
  }
}

function parseTokenPayload(token: string): { sub?: unknown; exp?: unknown } {
  try {
    const [, encodedPayload = ''] = token.split('.')
    // Tokens use URL-safe base64 without padding. Node.js decodes it with "base64", too.
    return JSON.parse(Buffer.from(encodedPayload, 'base64').toString('utf8')) ?? {}
  } catch {
    return {}
  }
}
