interface TokenClaims {
  userId: string | null
  /** In seconds since 1970. */
  expiresAt: number | null
}

/** Reads what a token says of itself. Nobody is trusted by it: the backend checks the token's signature. */
export function readTokenClaims(token: string): TokenClaims {
  const payload = parsePayload(token)
  return {
    userId: typeof payload.sub === 'string' ? payload.sub : null,
    expiresAt: typeof payload.exp === 'number' ? payload.exp : null,
  }
}

function parsePayload(token: string): { sub?: unknown; exp?: unknown } {
  try {
    // Node's decoder takes the URL-safe alphabet and missing padding too.
    return JSON.parse(Buffer.from(token.split('.')[1] ?? '', 'base64').toString('utf8')) ?? {}
  } catch {
    return {}
  }
}
