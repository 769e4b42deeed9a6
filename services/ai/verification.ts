/**
 * Will answer the proof of what runs behind the AI proxy, as its attested client gives it. The client comes with the
 * analysis of entries; until then nothing is sent to the proxy, and there is nothing to prove.
 */
export async function getTinfoilVerificationDocument(_proxyUrl: string): Promise<unknown> {
  throw new Error('The AI service is not connected yet')
}
