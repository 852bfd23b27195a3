/** Making what the person chose on the dial hold in the Engine. */
import { setConfigValue } from '#renderer/foundation/engine/config.ts'
import { toastConfigResult } from '#renderer/foundation/engine/configToasts.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { patchThreadSettings } from '#renderer/foundation/engine/threadModel.ts'
import type { Toasts } from '#renderer/foundation/notices/toasts.ts'
import { loadPermissionDefaults, permissionDefaults } from '#renderer/foundation/permissions/defaults.ts'
import type { RingValue } from '#renderer/foundation/permissions/options.ts'
import {
  modeLabel,
  type PermissionMode,
  type PermissionPosture,
  POSTURES,
  parsePermissionMode,
  postureLabel,
  postureSetting,
  threadPosture,
} from '#renderer/foundation/permissions/words.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'

export interface Permissions {
  posture: PermissionPosture | null
  mode: PermissionMode | null
}

interface Choice {
  /** Null: for new conversations. */
  threadId: string | null
  wanted: RingValue
  /** Answers where the dial stands afterwards. */
  make(): Promise<RingValue>
  /** Where it stands at any later time. */
  look(): RingValue
  /** Says once more that it has failed. */
  tell(): void
}

let queue: Promise<void> = Promise.resolve()

/** The last choices that left the agent more rights than were wanted. `isHeard`: words have waited for it already. */
const failures = new Map<string | null, Choice & { isHeard: boolean }>()

/** In order of growing freedom. */
const freedom: readonly RingValue[] = ['plan', ...POSTURES]

const exceeds = (now: RingValue, { wanted }: Choice) => freedom.indexOf(now) > freedom.indexOf(wanted)

/** One choice after the other: whoever turns the dial quickly ends where they stopped. */
export function chooseInTurn(choice: Choice): Promise<void> {
  queue = queue
    .then(async () => {
      if (exceeds(await choice.make(), choice)) failures.set(choice.threadId, { ...choice, isHeard: false })
      else failures.delete(choice.threadId)
    })
    .catch(reportError)
  return queue
}

/**
 * Waits until all that was chosen so far holds, or has failed. False when the agent has more rights than the person has
 * just chosen: their words must not go out as if it hadn't. That was told, so the next ones may.
 */
export async function permissionChoicesMade(threadId: string | null): Promise<boolean> {
  const known = failures.get(threadId)
  await queue
  const failed = failures.get(threadId)
  if (!failed || !exceeds(failed.look(), failed)) return true
  const isNews = failed !== known
  if (!isNews && failed.isHeard) return true
  if (!isNews) failed.tell()
  failed.isHeard = true
  return false
}

/** Says what holds now. Each step takes the place of the one before, and is heard by who doesn't see the dial. */
function tell(toasts: Toasts, what: 'mode' | 'posture', { mode, posture }: Permissions) {
  const title =
    what === 'mode'
      ? mode && translate('permission.mode_changed', { mode: modeLabel(mode) })
      : posture && translate('permission.changed', { label: postureLabel(posture) })
  if (title) toasts.add({ id: 'permissions', title })
}

export const tellFailure = (toasts: Toasts): unknown =>
  toasts.add({ id: 'permissions', title: translateLive('permission.failed') })

/** Answers what holds in the conversation now; null when nothing was changed. */
export async function chooseForThread(
  api: EngineHost,
  toasts: Toasts,
  threadId: string,
  value: RingValue,
): Promise<Permissions | null> {
  const body = value === 'plan' ? { mode: 'plan' } : { mode: 'agent', permission_posture: value }
  const thread = await patchThreadSettings(api, threadId, body)
  if (!thread) {
    tellFailure(toasts)
    return null
  }
  // The Engine may have made something else of it.
  const now = {
    mode: parsePermissionMode(thread.mode ?? body.mode),
    posture: threadPosture({ permission_posture: thread.permission_posture ?? body.permission_posture }),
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
