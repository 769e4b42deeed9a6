/** Checks every 30 seconds whether the device is online and the backend responds, and updates the app state. */

import { getSupabaseConfig, isLocalSupabaseUrl } from '#config/environment.ts'
import { createLogger } from '#services/logging/logger.ts'
import type { ServiceStatus } from '#shared/app-state.ts'
import { rejectHtmlResponse } from '#shared/no-connection.ts'
import { isNetworkAvailable } from '#shell/network.ts'
import { getSessionTokenService } from '../session/session-tokens.ts'
import { setServiceStatus } from './app-state.ts'

const PING_INTERVAL_MS = 30_000
const PING_TIMEOUT_MS = 5000

const log = createLogger('ServiceStatusMonitor')

let isMonitoring = false
let timer: NodeJS.Timeout | undefined
let lastStatus: ServiceStatus = { hasInternet: false, isSupabaseAvailable: false }
let startedChecks = 0
let newestFinishedCheck = 0

/** Checks now, and then regularly, whether the device is online and the backend responds. Returns the first result. */
export async function startServiceStatusMonitor(): Promise<ServiceStatus> {
  if (isMonitoring) return lastStatus
  isMonitoring = true
  const status = await refreshServiceStatus()
  // The monitor may have been stopped during the check.
  if (isMonitoring) timer = setInterval(() => void refreshServiceStatus(), PING_INTERVAL_MS)
  return status
}

export function stopServiceStatusMonitor(): void {
  if (!isMonitoring) return
  isMonitoring = false
  clearInterval(timer)
  log.debug('Stopped')
}

/** Checks the services now. If a newer check finishes first, its result is returned and this one is ignored. */
export async function refreshServiceStatus(): Promise<ServiceStatus> {
  const checkNumber = ++startedChecks
  const status = await checkServiceStatus()
  if (checkNumber < newestFinishedCheck) return lastStatus
  newestFinishedCheck = checkNumber
  const hasChanged =
    status.hasInternet !== lastStatus.hasInternet || status.isSupabaseAvailable !== lastStatus.isSupabaseAvailable
  if (hasChanged) log.info('Service status changed', status)
  lastStatus = status
  setServiceStatus(status)
  return status
}

async function checkServiceStatus(): Promise<ServiceStatus> {
  const isOnline = isNetworkAvailable()
  const isBackendLocal = isLocalSupabaseUrl(getSupabaseConfig().url)
  if (!isOnline && !isBackendLocal) return { hasInternet: false, isSupabaseAvailable: false }
  const isSupabaseAvailable = await pingBackend()
  // A local backend can respond without a network. The device then counts as online.
  return { hasInternet: isOnline || isSupabaseAvailable, isSupabaseAvailable }
}

/** Returns whether the backend responds. Also tells the session service what time it is on the backend. */
async function pingBackend(): Promise<boolean> {
  const { url, publishableKey } = getSupabaseConfig()
  try {
    const options = { headers: { apikey: publishableKey }, signal: AbortSignal.timeout(PING_TIMEOUT_MS) }
    const response = rejectHtmlResponse(await fetch(`${url}/auth/v1/health`, options))
    await response.body?.cancel()

    const backendTime = new Date(response.headers.get('date') ?? '')
    const isValidTime = !Number.isNaN(backendTime.getTime())
    if (response.ok && isValidTime) getSessionTokenService().setBackendTime(backendTime)
    return response.ok
  } catch {
    return false
  }
}
