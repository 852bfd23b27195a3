/** Folders in which the person would rather not be asked whether they trust them. */
import { changePrefList, readPrefList } from '#renderer/foundation/kept/prefs.ts'

export const isTrustSkipped = (folder: string | null): boolean =>
  folder !== null && readPrefList('trust-skipped').includes(folder)

/** The latest first. */
export const skipTrust = (folder: string): void =>
  changePrefList('trust-skipped', (folders) => (folders.includes(folder) ? folders : [folder, ...folders]))
