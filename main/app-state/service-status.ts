/** Tells the app state whether the device is online and whether the backend answers. */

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

let monitoring = false
let timer: NodeJS.Timeout | undefined
let lastStatus: ServiceStatus = { hasInternet: false, isSupabaseAvailable: false }
let begunChecks = 0
let newestFinished = 0

/** Answers the first status, and from then on checks by itself. */
export async function startServiceStatusMonitor(): Promise<ServiceStatus> {
  if (monitoring) return lastStatus
  monitoring = true
  const status = await refreshServiceStatus()
  // It may have been stopped during the check.
  if (monitoring) timer = setInterval(() => void refreshServiceStatus(), PING_INTERVAL_MS)
  return status
}

export function stopServiceStatusMonitor(): void {
  if (!monitoring) return
  monitoring = false
  clearInterval(timer)
  log.debug('Stopped')
}

/** Checks overlap. A slow one that ends after a newer one tells of the past, and is answered with what is known by now. */
export async function refreshServiceStatus(): Promise<ServiceStatus> {
  const check = ++begunChecks
  const status = await checkServiceStatus()
  if (check < newestFinished) return lastStatus
  newestFinished = check
  const changed =
    status.hasInternet !== lastStatus.hasInternet || status.isSupabaseAvailable !== lastStatus.isSupabaseAvailable
  if (changed) log.info('Service status changed', status)
  lastStatus = status
  setServiceStatus(status)
  return status
}

async function checkServiceStatus(): Promise<ServiceStatus> {
  const online = isNetworkAvailable()
  const local = isLocalSupabaseUrl(getSupabaseConfig().url)
  if (!online && !local) return { hasInternet: false, isSupabaseAvailable: false }
  const isSupabaseAvailable = await isBackendHealthy()
  // A backend on this machine needs no network.
  return { hasInternet: online || isSupabaseAvailable, isSupabaseAvailable }
}

async function isBackendHealthy(): Promise<boolean> {
  const { url, publishableKey } = getSupabaseConfig()
  try {
    const request = { headers: { apikey: publishableKey }, signal: AbortSignal.timeout(PING_TIMEOUT_MS) }
    const response = rejectHtmlResponse(await fetch(`${url}/auth/v1/health`, request))
    await response.body?.cancel()
    const time = new Date(response.headers.get('date') ?? '')
    if (response.ok && !Number.isNaN(time.getTime())) getSessionTokenService().setBackendTime(time)
    return response.ok
  } catch {
    return false
  }
}
