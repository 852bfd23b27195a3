/** How the way from this window to the agent's work is doing, in words that one can pass on: no names, paths or keys. */
import type { EngineProvider } from '#core/engine/providers.ts'
import type { HostState } from '#core/records/hostState.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'

/** What only the Engine can tell; null is what it didn't. */
export interface RecoveryProbe {
  /**
   * True if the engine confirmed the folder, false if it refused it, null if neither is known.
   */
  folder: boolean | null
  /**
   * The provider currently in use, not the whole list.
   */
  provider: Pick<EngineProvider, 'credentialState' | 'lastCheck'> | null
}

type Check = readonly [label: TextKey, value: TextKey]

/**
 * Builds the label and value pairs in the order they are read. What the host can do decides which
 * lines exist: without thisComputer the four engine lines are missing, while the relay line is
 * there in any case.
 */
export function recoveryChecks(host: HostState, probe: RecoveryProbe | null, relay?: string): Check[] {
  const { folder = null, provider = null } = probe ?? {}
  return [
    ...(HOST_CAN.thisComputer
      ? ([
          ['recovery.engine', engineWord(host)],
          ['recovery.folder', folderWord(host, folder)],
          ['recovery.credential', credentialWord(provider)],
          ['recovery.provider_call', passed(provider?.lastCheck?.ok)],
        ] as const)
      : []),
    ...(HOST_CAN.platform ? ([['recovery.platform', platformWord(host)]] as const) : []),
    ['recovery.relay', relayWord(relay)],
  ]
}

/**
 * Keeps "no answer" apart from "no": only a real false is a failure.
 */
const passed = (is: boolean | null | undefined): TextKey =>
  is === true ? 'recovery.passed' : is === false ? 'recovery.failed' : 'recovery.unchecked'

function engineWord({ engine: { state } }: HostState): TextKey {
  if (state === 'ready') return 'recovery.passed'
  // The remaining engine states use their own name as text key, so "reconnecting" becomes
  // state.reconnecting. A new state needs such a text.
  return state === 'unavailable' ? 'recovery.failed' : `state.${state}`
}

/**
 * When the engine is unavailable on account of its folder, nobody can be asked, so the host's word
 * goes before the probe's.
 */
const folderWord = ({ engine }: HostState, folder: boolean | null) =>
  engine.state === 'unavailable' && engine.folder ? 'recovery.failed' : passed(folder)

function credentialWord(provider: RecoveryProbe['provider']): TextKey {
  const state = provider?.credentialState
  // A key can be saved and still be refused. Only an authentication failure counts against it;
  // after another failed check "configured" remains, and just the provider call line shows the
  // failure.
  const isRefused = provider?.lastCheck?.ok === false && provider.lastCheck.category === 'authentication'
  if (isRefused || state === 'missing' || state === 'login_required') return 'recovery.failed'
  if (state === 'no_auth' || state === 'local') return 'recovery.not_required'
  return state === 'configured' ? 'recovery.configured' : 'recovery.unchecked'
}

function platformWord({ account }: HostState): TextKey {
  if (account.expired) return 'account.sign_in_again'
  return account.signedIn ? 'recovery.passed' : 'recovery.signed_out'
}

const relayWords: Readonly<Record<string, TextKey>> = {
  live: 'recovery.passed',
  loading: 'state.starting',
  reconnecting: 'state.reconnecting',
  offline: 'state.offline',
  blocked: 'recovery.failed',
}

/**
 * A relay that is missing or not listed above reads as unchecked.
 */
const relayWord = (relay = ''): TextKey => relayWords[relay] ?? 'recovery.unchecked'

/** Anything else in its place could say more than a version. */
const isVersion = (text: string | null | undefined): text is string => /^v?\d+\.\d+\.\d+(-\d+)?$/.test(text ?? '')

/**
 * Leaving appVersion undefined falls back to the host's update state, while null leaves the line
 * out.
 */
export function recoveryReport(
  host: HostState,
  probe: RecoveryProbe | null,
  relay?: string,
  appVersion: string | null | undefined = host.update?.current,
): string {
  const { version } = host.engine
  // Versions are shown only if they look like one: "v1.2.3-4" passes, "1.2" drops its whole line.
  const lines: [label: TextKey, value: string][] = [
    ...(isVersion(appVersion) ? [['recovery.client', appVersion] as [TextKey, string]] : []),
    ...(isVersion(version) && HOST_CAN.thisComputer ? [['recovery.engine_version', version] as [TextKey, string]] : []),
    ...recoveryChecks(host, probe, relay).map(([label, value]) => [label, translate(value)] as [TextKey, string]),
  ]
  return lines.map(([label, value]) => `${translate(label)}: ${value}`).join('\n')
}
