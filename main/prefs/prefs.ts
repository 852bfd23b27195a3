/**
 * What the host keeps of the person's choices, each in a file of its own in the user-data folder:
 *
 *   folderHistory.ts   folders they have worked in
 *   shortcuts.ts       their keys for the application's commands
 *   usageReporting.ts  whether the Engines may report how they are used
 *   secureFiles.ts     keys and tokens, encrypted, for whoever needs to keep some
 *
 * Choices that belong to one service alone lie beside that service; `prefFile.ts` keeps them all.
 */
import { createFolderHistory, type FolderHistoryNeeds } from './folderHistory.ts'
import { createSecureFiles, type SecureFilesNeeds } from './secureFiles.ts'
import { createShortcuts, type ShortcutsNeeds } from './shortcuts.ts'
import { createUsageReporting, type UsageReportingNeeds } from './usageReporting.ts'

export interface PrefsNeeds extends FolderHistoryNeeds, SecureFilesNeeds, ShortcutsNeeds, UsageReportingNeeds {
  clock: UsageReportingNeeds['clock']
}

export type Prefs = ReturnType<typeof createPrefs>

export function createPrefs(needs: PrefsNeeds) {
  const { handlers: usageHandlers, ...usage } = createUsageReporting(needs)
  const { handlers: shortcutHandlers, ...shortcuts } = createShortcuts(needs)
  return {
    history: createFolderHistory(needs),
    ...usage,
    ...shortcuts,
    ...createSecureFiles(needs),
    handlers: { ...usageHandlers, ...shortcutHandlers },
  }
}
