import { handleAlways } from '../ipc/requests.ts'
import {
  getAppUpdateState,
  isOptionalUpdateReady,
  requestUpdateInstallation,
  retryMandatoryUpdate,
} from '../updater/app-update.ts'

export function registerAppUpdateHandlers(): void {
  handleAlways('app-update:is-ready', isOptionalUpdateReady)
  handleAlways('app-update:request-installation', requestUpdateInstallation)
  handleAlways('app-update:get-state', getAppUpdateState)
  handleAlways('app-update:retry-mandatory', retryMandatoryUpdate)
}
