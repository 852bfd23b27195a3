import { type Capability, infoLines } from '#core/engine/info.ts'
import { version } from '#core/version.ts'
import { answers } from './answers.ts'
import { ok, type Route } from './route.ts'

export interface InfoNeeds {
  commit: string | null
  /** Where this Engine listens; callers compare it with the address they called. */
  address(): { host: string; port: number }
  /** What keeps the agent's commands in their folder. */
  sandbox(): Promise<'macos-seatbelt' | 'linux-bwrap' | 'none'>
  /** Names the place where jobs are kept. */
  jobPlace: string
  /** Names what the person's settings file says now. */
  settingsVersion(): string
  /** Names what is scheduled, and how far that has got. */
  scheduleVersion?: (() => string) | undefined
  /** The conversation that was begun last, whichever Engine has it. */
  newestThread(): string | null
  /** What this Engine can do beyond the least. */
  abilities: Capability[]
}

const service = 'ridavuz-runtime-api'
const always = { threads: true, turns: true, event_replay: true, turn_operation_idempotency: true }

/** By these a host knows that it speaks with an Engine that it can use. */
export const infoRoutes = ({
  commit,
  address,
  sandbox,
  jobPlace,
  settingsVersion,
  scheduleVersion,
  newestThread,
  abilities,
}: InfoNeeds): Route[] => [
  { method: 'GET', path: '/health', handle: () => ok({ status: 'ok', service }) },
  ...answers(infoLines, {
    async 'GET /v1/runtime/info'() {
      const { host, port } = address()
      return ok({
        service,
        runtime_api_version: '1.0',
        ridavuz_version: version,
        version,
        ...(commit ? { ridavuz_commit: commit } : {}),
        auth_required: true,
        bind_host: host,
        port,
        sandbox: { kind: await sandbox() },
        job_operation_store_id: jobPlace,
        settings_file: settingsVersion(),
        ...(scheduleVersion && { schedule: scheduleVersion() }),
        newest_thread: newestThread() ?? undefined,
        capabilities: { ...always, ...Object.fromEntries(abilities.map((name) => [name, true])) },
      })
    },
  }),
]
