/** What a window shows is remembered for each folder and person; without folders, once. */
import type { PrefKey } from '#renderer/foundation/kept/keys.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'

export type ViewScope = string | null

/**
 * JSON keeps folder and person apart whatever characters they hold, and null apart from the text
 * "null": '/work' without a person gives ["/work",null]. Off the desktop both are dropped, and
 * `viewKeys` falls back to its fixed keys.
 */
export const viewScope = (folder: string | null, person: string | null): ViewScope =>
  HOST_CAN.desktop ? JSON.stringify([folder, person]) : null

interface ViewKeys {
  active: PrefKey
  pane: PrefKey
  right: PrefKey
}

export const viewKeys = (scope: ViewScope): ViewKeys =>
  scope === null
    ? { active: 'active', pane: 'pane', right: 'right-open-v2' }
    : {
        active: `workspace-view.${scope}.active`,
        pane: `workspace-view.${scope}.pane`,
        right: `workspace-view.${scope}.right`,
      }
