import type { SetupServerView } from '#core/records/connectors.ts'

/** As the Engine gets it. */
export interface CarriedServer {
  command?: string
  args?: string[]
  env?: Record<string, string>
  url?: string
  transport?: 'sse'
  env_headers?: Record<string, string>
  bearer_token_env_var?: string
  enabled_tools?: string[]
  disabled_tools?: string[]
}

/** Where a connector leads. */
export interface Target {
  kind: SetupServerView['kind']
  /** For the person. */
  target: string
  /** Equal for connectors that lead to the same place. */
  fingerprint: string | null
  server: CarriedServer
}
