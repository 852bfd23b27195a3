/** What the services of connectors ask of a window's Engine. */
import { createAsk, type Reply } from '#main/engine/ask.ts'
import type { EngineNeeds } from '#main/engine/needs.ts'
import type { EngineConnection } from '#main/engine/view.ts'

export interface EngineQuestion {
  body?: object
  /** What the change is based on: the Engine refuses it when there is a newer one. */
  revision?: string
  limitMs?: number
}

/** Whoever has an Engine, such as a window. */
interface EngineUser {
  readonly engine: { connection(): EngineConnection | null } | null
}

export type EngineCalls = ReturnType<typeof createEngineCalls>

const mostBytes = 32 * 1024 * 1024

export function createEngineCalls({ send, clock }: Pick<EngineNeeds, 'send' | 'clock'>) {
  const ask = createAsk(send, clock, { readsRefusals: true })

  /** Rejects without an answer; a refusal is one. */
  async function askEngine(
    { engine }: EngineUser,
    method: string,
    path: string,
    { body, revision, limitMs = 15_000 }: EngineQuestion = {},
  ): Promise<Reply> {
    const connection = engine?.connection()
    if (!connection) throw new Error('engine not ready')
    return ask(new URL(path, connection.endpoint), {
      method,
      headers: {
        authorization: `Bearer ${connection.token}`,
        ...(revision !== undefined && { 'if-match': `"${revision}"` }),
      },
      ...{ body, limitMs, mostBytes },
    })
  }

  return {
    askEngine,
    /** The same for who needs a yes: a refusal rejects too. */
    async callEngineJson(...question: Parameters<typeof askEngine>): Promise<unknown> {
      const { ok, status, body } = await askEngine(...question)
      if (!ok) throw new Error(`${question[1]} ${question[2]} ${status}`)
      return body
    },
  }
}

export const serversPath = '/v1/apps/mcp/servers'
export const serverPath = (name: string) => `${serversPath}/${encodeURIComponent(name)}`
