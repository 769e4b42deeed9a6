import { handleEvenWhenLocked } from '../ipc/requests.ts'
import {
  getAppUpdateState,
  isOptionalUpdateReady,
  requestUpdateInstallation,
  retryMandatoryUpdate,
} from '../updater/app-update.ts'

export function registerAppUpdateHandlers(): void {
  handleEvenWhenLocked('app-update:is-ready', isOptionalUpdateReady)
  handleEvenWhenLocked('app-update:request-installation', requestUpdateInstallation)
  handleEvenWhenLocked('app-update:get-state', getAppUpdateState)
  handleEvenWhenLocked('app-update:retry-mandatory', retryMandatoryUpdate)
}
