import { networkInterfaces } from 'node:os'

/**
 * Returns whether the machine has an address in any network. False means that it is offline. True doesn't mean that a
 * server can be reached, since this sends no request.
 */
export function isNetworkAvailable(): boolean {
  return Object.values(networkInterfaces()).some((addresses) => addresses?.some(isNetworkAddress))
}

/** Returns false for link-local addresses, which network adapters without a connection give themselves. */
function isNetworkAddress({ internal, address }: { internal: boolean; address: string }): boolean {
  return !internal && !address.startsWith('169.254.') && !address.toLowerCase().startsWith('fe80:')
}
