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

export function applyPolicy(root: Session, extension: Extension, log: (line: string) => void): Policy {
  /** Some versions don't know the profile that they started with by its name; to them it is the one without a name. */
  async function order(
    method: 'Browser.setDownloadBehavior' | 'Browser.grantPermissions' | 'Browser.setPermission',
    what: object,
  ) {
    await extension.ready
    try {
      await root.send(method, { ...what, browserContextId: extension.profile } as never)
    } catch {
      await root.send(method, what as never)
    }
  }
  const refused = (error: Error) => log(`desktop: the browser doesn't take our rules for pages: ${error.message}`)
  // No page is there before these.
  void order('Browser.setDownloadBehavior', { behavior: 'deny', eventsEnabled: true }).catch(refused)
  // Naming those that are granted refuses all others.
  void order('Browser.grantPermissions', { origin: pageOrigin, permissions: ['durableStorage'] }).catch(refused)
  return {
    setMicrophone: (allowed) =>
      order('Browser.setPermission', {
        permission: { name: 'microphone' },
        setting: allowed ? 'granted' : 'denied',
        origin: pageOrigin,
      }),
  }
}
