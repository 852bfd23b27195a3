/** After how many days without anything new a conversation goes into the archive. */
import { readPref, writePref } from '#renderer/foundation/kept/prefs.ts'

export const ARCHIVE_IDLE_DAYS = [1, 3, 7, 30] as const
export type ArchiveIdleDays = (typeof ARCHIVE_IDLE_DAYS)[number]

export const archiveIdleDaysOf = (text: string | null): ArchiveIdleDays | null =>
  ARCHIVE_IDLE_DAYS.find((days) => `${days}` === text) ?? null

/** Null for never. The next look is at once: the choice is to be seen. */
export function setArchiveIdleDays(days: ArchiveIdleDays | null): void {
  writePref('archive-idle-ran', null)
  writePref('archive-idle', days === null ? null : `${days}`)
}

export const readArchiveIdleDays = (): ArchiveIdleDays | null => archiveIdleDaysOf(readPref('archive-idle'))
