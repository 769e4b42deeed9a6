import { handle } from '../ipc/requests.ts'
import {
  getAppUpdateState,
  isOptionalUpdateReady,
  requestUpdateInstallation,
  retryMandatoryUpdate,
} from '../updater/app-update.ts'

export function registerAppUpdateHandlers(): void {
  handle('app-update:is-ready', isOptionalUpdateReady)
  handle('app-update:request-installation', requestUpdateInstallation)
  handle('app-update:get-state', getAppUpdateState)
  handle('app-update:retry-mandatory', retryMandatoryUpdate)
}
