/** Making what the person chose on the dial hold in the Engine. */
import { setConfigValue } from '#renderer/foundation/engine/config.ts'
import { toastConfigResult } from '#renderer/foundation/engine/configToasts.ts'
import type { EngineHost } from '#renderer/foundation/engine/requests.ts'
import { patchThreadSettings } from '#renderer/foundation/engine/threadModel.ts'
import type { Toasts } from '#renderer/foundation/notices/toasts.ts'
import { loadPermissionDefaults, permissionDefaults } from '#renderer/foundation/permissions/defaults.ts'
import type { RingValue } from '#renderer/foundation/permissions/options.ts'
import {
  modeLabel,
  type PermissionMode,
  type PermissionPosture,
  parsePermissionMode,
  postureLabel,
  postureSetting,
  threadPosture,
} from '#renderer/foundation/permissions/words.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { read, record, wordsOrNone } from '#renderer/foundation/wire/fields.ts'

export interface Permissions {
  posture: PermissionPosture | null
  mode: PermissionMode | null
}

let queue: Promise<void> = Promise.resolve()

/** One choice after the other: whoever turns the dial quickly ends where they stopped. */
export const inTurn = (choice: () => Promise<void>): Promise<void> => (queue = queue.then(choice).catch(reportError))

/** Ends when all that was chosen so far holds, or has failed. */
export const permissionChoicesMade = (): Promise<void> => queue

/** Says what holds now. Each step takes the place of the one before, and is heard by who doesn't see the dial. */
function tell(toasts: Toasts, what: 'mode' | 'posture', { mode, posture }: Permissions) {
  const title =
    what === 'mode'
      ? mode && translate('permission.mode_changed', { mode: modeLabel(mode) })
      : posture && translate('permission.changed', { label: postureLabel(posture) })
  if (title) toasts.add({ id: 'permissions', title })
}

const PatchedThread = record({ mode: wordsOrNone, permission_posture: wordsOrNone })

/** Answers what holds in the conversation now; null when nothing was changed. */
export async function chooseForThread(
  api: EngineHost,
  toasts: Toasts,
  threadId: string,
  value: RingValue,
): Promise<Permissions | null> {
  const body = value === 'plan' ? { mode: 'plan' } : { mode: 'agent', permission_posture: value }
  const answer = await patchThreadSettings(api, threadId, body)
  if (!answer) {
    toasts.add({ id: 'permissions', title: translateLive('permission.failed') })
    return null
  }
  // The Engine may have made something else of it.
  const thread = read(PatchedThread, answer.thread ?? answer)
  const now = {
    mode: parsePermissionMode(thread?.mode ?? body.mode),
    posture: threadPosture({ permission_posture: thread?.permission_posture ?? body.permission_posture }),
  }
  tell(toasts, value === 'plan' ? 'mode' : 'posture', now)
  return now
}

export async function chooseForNewThreads(api: EngineHost, toasts: Toasts, value: RingValue): Promise<void> {
  async function write(what: 'mode' | 'posture', key: string, word: string) {
    const result = await setConfigValue(api, key, word)
    toastConfigResult(toasts, result, () => void loadPermissionDefaults(api))
    const now = await loadPermissionDefaults(api)
    if (result.kind === 'applied') tell(toasts, what, now)
  }

  const { mode, posture } = permissionDefaults.getState()
  const wanted = value === 'plan' ? 'plan' : 'agent'
  if (wanted !== (mode ?? 'agent')) await write('mode', 'default_mode', wanted)
  if (value !== 'plan' && value !== posture) await write('posture', 'permission_posture', postureSetting(value))
}
