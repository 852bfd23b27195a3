/**
 * The person's own tool servers, in one file that all Engines share. Each reads it whenever it counts. Whoever writes names
 * the revision that they have read, so that two who write at once can't undo each other.
 */
import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { z } from '#core/schema.ts'
import type { Clock } from '#core/clock.ts'
import { type Answer, problem } from '#engine/http/route.ts'
import { createLock } from '#engine/store/lock.ts'
import { writeWhole } from '#engine/store/whole.ts'
import { isServerName } from './definitions.ts'

const names = z.array(z.string())
const texts = z.record(z.string(), z.string())

const KeptServer = z.object({
  enabled: z.boolean(),
  command: z.string().nullable(),
  args: names,
  url: z.string().nullable(),
  transport: z.literal('sse').nullable(),
  /** Arguments and address with the keys in them, where there are any. */
  sealed_target: z.string().nullable().default(null),
  /** Each value is sealed. */
  env: texts,
  /** Which variable of the Engine each header is read from. */
  env_headers: texts,
  bearer_token_env_var: z.string().nullable(),
  enabled_tools: names,
  disabled_tools: names,
  always_allow_tools: names,
})
export type KeptServer = z.infer<typeof KeptServer>

const Kept = z.object({ servers: z.record(z.string().refine(isServerName), KeptServer) })

export interface PersonServers {
  revision: string
  /** In the order in which they were added. */
  servers: Map<string, KeptServer>
}

export type PersonFile = ReturnType<typeof createPersonFile>

export function createPersonFile({ folder, clock }: { folder: string; clock: Clock }) {
  const path = join(folder, 'servers.json')
  const alone = createLock(join(folder, 'lock'), clock)
  let last: (PersonServers & { text: string }) | null = null

  /** Throws when the file is damaged: taken for empty, it would be written over. */
  function read(): PersonServers {
    let text: string
    try {
      text = readFileSync(path, 'utf8')
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
      return { revision: 'mcp-v1-absent', servers: new Map() }
    }
    if (last?.text !== text) {
      const { servers } = Kept.parse(JSON.parse(text))
      last = { text, revision: revisionOf(text), servers: new Map(Object.entries(servers)) }
    }
    return { revision: last.revision, servers: new Map(last.servers) }
  }

  /** `work` changes the servers that it is given, or answers why it can't. */
  const change = (ifMatch: string | undefined, work: (servers: PersonServers['servers']) => Answer<never> | null) =>
    alone(async (): Promise<Answer<never> | { revision: string }> => {
      const { revision, servers } = read()
      if (!ifMatch) return problem(428, 'revision_required', 'This needs the revision that was read.')
      if (ifMatch.replace(/^(W\/)?"(.*)"$/, '$2') !== revision) {
        return problem(412, 'revision_stale', 'The connectors have changed meanwhile. Look again, then decide.')
      }
      const refusal = work(servers)
      if (refusal) return refusal
      const text = JSON.stringify({ servers: Object.fromEntries(servers) })
      writeWhole(path, text)
      return { revision: revisionOf(text) }
    })

  return { read, change }
}

const revisionOf = (text: string) => `mcp-v1-${createHash('sha256').update(text).digest('hex')}`

/** The one variable in which the application hands us the token of this server. */
export const tokenVariableOf = (server: string) =>
  `RIDAVUZ_MCP_TOKEN_${createHash('sha256').update(server).digest('hex').slice(0, 12).toUpperCase()}`
