/**
 * What pages may have of the computer: nothing is downloaded, and of the browser's permissions there is only the
 * microphone, while the host allows it. Each order names the pages' profile: without, it would hit the one last used.
 */
import type { Session } from '#desktop/chromium/pipe/connection.ts'
import { pageOrigin } from '#desktop/chromium/addresses.ts'

export interface Policy {
  setMicrophone(allowed: boolean): Promise<void>
}

export function applyPolicy(root: Session, browserContextId: string | undefined): Policy {
  root.tell('Browser.setDownloadBehavior', { behavior: 'deny', eventsEnabled: true, browserContextId })
  // Naming those that are granted refuses all others.
  root.tell('Browser.grantPermissions', { origin: pageOrigin, permissions: [], browserContextId })
  return {
    async setMicrophone(allowed) {
      await root.send('Browser.setPermission', {
        permission: { name: 'microphone' },
        setting: allowed ? 'granted' : 'denied',
        origin: pageOrigin,
        browserContextId,
      })
    },
  }
}
