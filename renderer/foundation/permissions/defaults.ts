/** With which rights and in which mode conversations begin. The dial fills it and new conversations read it: there is one. */
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import { type EngineHost, look } from '#renderer/foundation/failure/ask.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { type PermissionMode, type PermissionPosture, parsePermissionMode, parsePosture } from './words.ts'

export interface PermissionDefaults {
  posture: PermissionPosture | null
  mode: PermissionMode | null
  /** The words that the Engine's setting takes; null where it names none. */
  offered: readonly string[] | null
  /** False where somebody else has fixed the posture. */
  editable: boolean
  /** The Engine has answered once. */
  isRead: boolean
  /** Settings were changed since. */
  isOutdated: boolean
}

export const permissionDefaults = createStore<PermissionDefaults>(() => ({
  posture: null,
  mode: null,
  offered: null,
  editable: true,
  isRead: false,
  isOutdated: false,
}))

export const usePermissionDefaults = (): PermissionDefaults => useStore(permissionDefaults)

const beginReading = latest()
let reading: Promise<void> = Promise.resolve()

/** What can't be read stays as it was. */
export async function loadPermissionDefaults(host: EngineHost): Promise<PermissionDefaults> {
  reading = read(host)
  // Whoever was overtaken answers what the newer reading finds.
  for (let awaited: Promise<void> | null = null; awaited !== reading; await awaited) awaited = reading
  return permissionDefaults.getState()
}

async function read(host: EngineHost) {
  const isLatest = beginReading()
  const rows = (await look(host, 'GET /v1/settings/schema'))?.settings
  if (!rows || !isLatest()) return
  const posture = rows.find(({ key }) => key === 'permission_posture')
  const mode = rows.find(({ key }) => key === 'default_mode')?.value
  permissionDefaults.setState({
    posture: parsePosture(posture?.value),
    mode: mode ? parsePermissionMode(mode) : null,
    offered: posture?.options?.map(({ value }) => value) ?? null,
    editable: posture?.editable !== false,
    isRead: true,
    isOutdated: false,
  })
}

/** Rights that were taken back elsewhere must not live on here: until it is read again, the Engine's own setting decides. */
export function outdatePermissionDefaults(): void {
  beginReading()
  permissionDefaults.setState({ isOutdated: true })
}

/** The defaults as fields of a new thread. */
export function permissionDefaultsBody(): { permission_posture?: PermissionPosture; mode?: PermissionMode } {
  const { posture, mode, isOutdated } = permissionDefaults.getState()
  return isOutdated ? {} : { ...(posture && { permission_posture: posture }), ...(mode && { mode }) }
}
