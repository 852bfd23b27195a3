/** What the environment and the place of the program say about this start. */
import { mkdirSync, realpathSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, sep } from 'node:path'
import type { AppInfo } from '#core/records/application.ts'
import { version } from '#core/version.ts'
import { namedPlatform, platformWebOrigin } from '#main/account/platform.ts'
import type { Build } from '#main/engine/executable.ts'
import { readOwnFile } from '#main/files/files.ts'

type Environment = Readonly<Record<string, string | undefined>>

/** The folder of the application's own files: `RIDAVUZ_USER_DATA`, or where the system keeps such folders. */
export function userDataFolder(environment: Environment, system = process.platform, home = homedir()) {
  const named = environment.RIDAVUZ_USER_DATA?.trim()
  if (named) return named
  if (system === 'darwin') return join(home, 'Library', 'Application Support', 'Ridavuz')
  if (system === 'win32') return join(environment.APPDATA || join(home, 'AppData', 'Roaming'), 'Ridavuz')
  return join(environment.XDG_CONFIG_HOME || join(home, '.config'), 'Ridavuz')
}

/** The port on which tests reach the pages: 0 for any free one, null without tests. */
export function debugPort(environment: Environment): number | null {
  const port = Number(environment.RIDAVUZ_DEBUG_PORT || Number.NaN)
  return Number.isInteger(port) && port >= 0 && port < 65_536 ? port : null
}

/** How this program was put on the computer. */
export interface ThisBuild extends Build {
  name: string
  version: string
  platform: AppInfo['platform']
  /** Where its updates come from: the address of a folder, and the public key that they are signed with. */
  updates?: { url: string; key: string }
  reviewAction?: string | undefined
  addresses?: AppInfo['addresses']
  /** There is a platform for those who have it: only then can they sign in. */
  accounts?: boolean
}

/**
 * A packaged program has a `build.json` beside its script, which says its name, the addresses that it knows and whether there
 * are accounts. Without one this is a checkout, and the environment says them.
 */
export function readBuild(
  folder: string,
  system: NodeJS.Platform = process.platform,
  environment: Environment = {},
): ThisBuild {
  const platform = (['darwin', 'win32', 'linux'] as const).find((one) => one === system) ?? 'other'
  const note = readOwnFile(join(folder, 'build.json'))
  if (note === null) {
    const {
      RIDAVUZ_REVIEW_ACTION: reviewAction,
      RIDAVUZ_REGISTRY_URL: registry,
      RIDAVUZ_SHOPS_DOMAIN: shops,
      RIDAVUZ_WEB_URL: web,
      RIDAVUZ_PLATFORM_URL: platformUrl,
    } = environment
    const addresses = { registry, shops, web, account: namedPlatform(platformUrl)?.origin }
    return { packaged: false, resources: null, name: 'Ridavuz', version, platform, reviewAction, addresses }
  }
  const { name, updates, reviewAction, addresses, accounts } = JSON.parse(note) as Pick<
    ThisBuild,
    'name' | 'updates' | 'reviewAction' | 'addresses' | 'accounts'
  >
  return {
    packaged: true,
    resources: folder,
    name,
    version,
    platform,
    updates,
    reviewAction,
    addresses: { ...addresses, account: accounts ? platformWebOrigin : undefined },
    accounts: accounts === true,
  }
}

/**
 * An AppImage is one file, and says which. So does one that we were only started from, such as an editor with a terminal:
 * that is none of our business.
 */
export function runningProgram({ platform, packaged, resources }: ThisBuild, environment: Environment): string | null {
  const { APPIMAGE, APPDIR } = environment
  if (platform !== 'linux' || !APPIMAGE) return null
  const isOurs = packaged ? APPDIR && resources?.startsWith(`${APPDIR}${sep}`) : environment.RIDAVUZ_UPDATE_URL
  return isOurs ? APPIMAGE : null
}

export const namesFolder = (word: string) => !word.startsWith('-') && !word.startsWith('ridavuz:')

/** The folder that a developer named at the start; made when there is none. */
export function folderToOpen(words: readonly string[], { packaged }: Pick<ThisBuild, 'packaged'>): string | null {
  const named = packaged ? undefined : words.find(namesFolder)
  if (named === undefined) return null
  mkdirSync(named, { recursive: true })
  return realpathSync.native(named)
}
