/** What keeps the agent's commands in their place on this computer, and whether it does now. */
import { z } from '#core/schema.ts'
import { record, wordsOrNull } from '#core/records/open.ts'
import { meetsAgentsVersion } from '#renderer/foundation/engine/externalAgents.ts'
import { type EngineHost, lookAs } from '#renderer/foundation/failure/ask.ts'
import type { PermissionPosture } from '#renderer/foundation/permissions/words.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'

/** Pages need less than a host demands. */
const Info = record(() => ({
  version: wordsOrNull,
  sandbox: record(() => ({ kind: wordsOrNull })).nullish(),
  capabilities: record(() => ({ sandbox_overlay: z.boolean().nullish() })).nullish(),
}))

/**
 * The kind tells it apart from the failed answer of readIsolation.
 */
export interface Isolation {
  kind: 'ready'
  /** The Engine's word for it; "none" where there is nothing. */
  means: string | null
  /** The Engine obeys the folder's file. */
  isAdjustable: boolean
}

/**
 * An Engine that doesn't name its means gives null, which is not the same as "none":
 * isolationState lets the platform decide then. The overlay counts as obeyed if the Engine says so
 * or if its version is new enough, so a capability of false alone doesn't rule it out.
 */
export async function readIsolation(host: EngineHost): Promise<Isolation | { kind: 'failed' }> {
  const info = await lookAs(host, Info, 'GET /v1/runtime/info')
  if (!info) return { kind: 'failed' }
  const { version, sandbox, capabilities } = info
  return {
    kind: 'ready',
    means: sandbox?.kind ?? null,
    isAdjustable: capabilities?.sandbox_overlay === true || meetsAgentsVersion(version),
  }
}

export type Platform = 'macos' | 'linux' | 'windows' | 'other'

/**
 * The order matters: "darwin" contains "win", so macOS has to be tested before Windows.
 */
export function platformOf(name: string): Platform {
  if (/mac|darwin/i.test(name)) return 'macos'
  if (/win/i.test(name)) return 'windows'
  return /linux/i.test(name) ? 'linux' : 'other'
}

export type IsolationState = 'configured' | 'bypassed' | 'unavailable' | 'unknown'

/** `isolation` is null until it is known. */
export function isolationState(
  posture: PermissionPosture | null,
  isolation: Isolation | null,
  platform: Platform,
): IsolationState {
  // Comes first because full access switches isolation off whatever the Engine has, so its answer
  // needn't be there yet.
  if (posture === 'full_access') return 'bypassed'
  if (!posture || !isolation) return 'unknown'
  const { means } = isolation
  if (means === 'none') return 'unavailable'
  // A means known by name counts on every platform: "linux-bwrap" reported on Windows is
  // "configured".
  const isKnown = means === 'macos-seatbelt' || means === 'linux-bwrap'
  // With another word, or none, macOS and Linux are still taken as isolated; "?" gives
  // "configured" on a Mac and "unavailable" on Windows.
  return isKnown || platform === 'macos' || platform === 'linux' ? 'configured' : 'unavailable'
}

/**
 * Endings of text keys, not texts; satisfies demands an entry for each state.
 */
const told = {
  configured: { credentials: 'protected', line: 'active', note: null },
  bypassed: { credentials: 'exposed', line: 'bypassed', note: 'bypassed' },
  unavailable: { credentials: 'exposed', line: 'unavailable', note: 'unavailable' },
  unknown: { credentials: 'unknown', line: 'unknown_line', note: 'pending' },
} as const satisfies Record<IsolationState, object>

export function isolationWords(state: IsolationState, platform: Platform) {
  const { credentials, line, note } = told[state]
  return {
    system: systemLine(state, platform),
    credentials: `sandbox.credentials.${credentials}`,
    credentialsLine: `sandbox.credentials.${line}`,
    /** Why the folder's file has no effect. */
    note: note && (`settings.sandbox.overlay.${note}` as const),
  } satisfies Record<string, TextKey | null>
}

/**
 * Windows isolated by "linux-bwrap" gets the Linux line, and an unavailable Mac the "other" one.
 * The two remaining states read the same on each platform.
 */
function systemLine(state: IsolationState, platform: Platform): TextKey {
  if (state === 'configured') return `sandbox.os.${platform === 'macos' ? 'macos' : 'linux'}.active`
  if (state === 'unavailable') return `sandbox.os.${platform === 'windows' ? 'windows' : 'other'}.unavailable`
  return `sandbox.os.${state}`
}
