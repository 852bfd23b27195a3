/**
 * What pages may have of the computer: nothing is downloaded, and of the browser's permissions there is only the
 * microphone, while the host allows it, and storage that isn't cleared when the disk gets full. Each order names the
 * pages' profile: without, it would hit the one last used.
 */
import { pageOrigin } from '#desktop/chromium/addresses.ts'
import type { Extension } from '#desktop/chromium/browser/extension.ts'
import type { Session } from '#desktop/chromium/pipe/connection.ts'

export interface Policy {
  setMicrophone(allowed: boolean): Promise<void>
}

export function applyPolicy(root: Session, extension: Extension): Policy {
  // The profile is known as soon as the extension runs in it; no page is there before.
  void extension.ready.then(() => {
    const browserContextId = extension.profile
    root.tell('Browser.setDownloadBehavior', { behavior: 'deny', eventsEnabled: true, browserContextId })
    // Naming those that are granted refuses all others.
    root.tell('Browser.grantPermissions', { origin: pageOrigin, permissions: ['durableStorage'], browserContextId })
  })
  return {
    async setMicrophone(allowed) {
      await root.send('Browser.setPermission', {
        permission: { name: 'microphone' },
        setting: allowed ? 'granted' : 'denied',
        origin: pageOrigin,
        browserContextId: extension.profile,
      })
    },
  }
}
