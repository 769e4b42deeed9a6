import { networkInterfaces } from 'node:os'

/**
 * Whether the machine has an address in any network. False means offline for certain; true may still mean that nothing
 * answers. Nothing is sent.
 */
export function isNetworkAvailable(): boolean {
  return Object.values(networkInterfaces()).some((addresses) => addresses?.some(isReachable))
}

/** Cards without a network give themselves link-local addresses. */
function isReachable({ internal, address }: { internal: boolean; address: string }): boolean {
  return !internal && !address.startsWith('169.254.') && !address.toLowerCase().startsWith('fe80:')
}
