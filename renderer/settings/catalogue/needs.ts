/** What this window can do, and so which settings it has. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { EngineConfig, SettingsSchemaRow } from '#core/engine/settings.ts'
import type { HostState } from '#core/records/hostState.ts'
import { HOST_CAN, type HostFlag, type InterfaceLayout } from '#renderer/foundation/page/host.ts'

export interface SettingsCapabilities {
  can: Readonly<Record<HostFlag, boolean>>
  /** The application updates itself. */
  hasUpdates: boolean
  hasDiagnostics: boolean
  /** The program through which the person's own browser reaches an Engine is on this computer. */
  hasCompanion: boolean
  hasUsageReporting: boolean
  hasTelemetrySchema: boolean
  engineVersion: string | null
  /** The Engine answers. */
  ready: boolean
  signedIn: boolean
  hasOrg: boolean
  /** The person wants to see what is about code. */
  devSurface: boolean
  api: HostApi | null
  /** Null until they have been read. */
  schema: readonly SettingsSchemaRow[] | null
  config: EngineConfig | null
}

export type Need = HostFlag | 'engine' | 'signedIn' | 'org' | 'devSurface' | `api:${keyof HostApi}`

export function meetsNeed(need: Need, facts: SettingsCapabilities): boolean {
  if (need.startsWith('api:')) return Boolean(facts.api?.[need.slice('api:'.length) as keyof HostApi])
  switch (need) {
    case 'updates':
      return facts.can.updates && facts.hasUpdates
    case 'signedIn':
      return facts.signedIn
    case 'org':
      return facts.hasOrg
    case 'devSurface':
      return facts.devSurface
    // While an Engine of this computer is away, its rows say so.
    case 'engine':
      return facts.can.thisComputer || facts.ready
    default:
      return facts.can[need as HostFlag]
  }
}

interface Known {
  api: HostApi
  host: HostState
  layout: InterfaceLayout
  schema: readonly SettingsSchemaRow[] | null
  config: EngineConfig | null
}

export function settingsCapabilities({ api, host, layout, schema, config }: Known): SettingsCapabilities {
  return {
    can: HOST_CAN,
    hasUpdates: Boolean(host.update),
    hasDiagnostics: Boolean(api.copyDiagnostics),
    hasCompanion: host.chromeCompanion === true,
    hasUsageReporting: Boolean(api.usageReporting),
    hasTelemetrySchema: schema?.some(({ key }) => key === 'telemetry') === true,
    engineVersion: host.engine.version,
    ready: host.engine.state === 'ready',
    signedIn: host.account.signedIn,
    hasOrg: Boolean(host.account.person?.org),
    devSurface: layout === 'engineering',
    api,
    schema,
    config,
  }
}
