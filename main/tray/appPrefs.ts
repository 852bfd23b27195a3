/** What the person has decided about the application itself, and what pages may know of it. */
import { join } from 'node:path'
import type { Handlers } from '#core/channels/types.ts'
import type { AppInfo } from '#core/records/application.ts'
import { AppPrefs, AppPrefsPatch } from '#core/records/preferences.ts'
import { createSignal } from '#core/signal.ts'
import { readOwnFile, writePrivateFile } from '#main/files/files.ts'
import type { WindowContext } from '#main/windows/context.ts'

export interface AppPrefsNeeds {
  userData: string
  build: AppInfo
}

export type AppPrefsStore = ReturnType<typeof createAppPrefs>

const defaults: AppPrefs = { keepInTray: false, ghAccountLookup: true }

export function createAppPrefs({ userData, build }: AppPrefsNeeds) {
  const path = join(userData, 'app-prefs.json')
  const changed = createSignal<[AppPrefs]>()
  let known: AppPrefs | null = null

  function read() {
    try {
      // Read from disk once, then held in `known`. The file counts whole or not at all:
      // `{"keepInTray":true}` without the other field gives the defaults, with `keepInTray` false.
      known ??= AppPrefs.parse(JSON.parse(readOwnFile(path) ?? ''))
    } catch {
      known = defaults
    }
    return known
  }

  // A copy, so that a caller who changes it doesn't change `known` or the shared `defaults`.
  const readAppPrefs = (): AppPrefs => ({ ...read() })

  /** Throws when the choice can't be kept; the old one then still holds. */
  function writeAppPrefs(patch: AppPrefsPatch): AppPrefs {
    const next = { ...read(), ...AppPrefsPatch.parse(patch) }
    // Must come before the next two lines: if it throws, `known` is unchanged and no listener has
    // heard of a choice that wasn't kept.
    writePrivateFile(path, `${JSON.stringify(next, null, 2)}\n`)
    known = next
    // Listeners and the caller get copies of their own.
    changed.tell({ ...next })
    return { ...next }
  }

  // Picked by name, so a field added to `build` doesn't reach pages by itself.
  const { version, packaged, platform, reviewAction, addresses } = build
  return {
    readAppPrefs,
    writeAppPrefs,
    keepInTray: () => read().keepInTray,
    ghAccountLookup: () => read().ghAccountLookup,
    onAppPrefsChange: changed.on,
    handlers: {
      'vl:app-prefs-get': readAppPrefs,
      'vl:app-prefs-set': (_, patch) => writeAppPrefs(patch),
      'vl:app-info': () => ({ version, packaged, platform, reviewAction, addresses }),
    } satisfies Partial<Handlers<WindowContext>>,
  }
}
