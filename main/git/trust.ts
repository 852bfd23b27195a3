/** Whether the person trusts a folder. The Engines know, and all of them the same. */
import { workspaceLines } from '#core/engine/workspace.ts'
import { read } from '#core/records/open.ts'
import type { Clock } from '#core/clock.ts'
import { createAsk } from '#main/engine/ask.ts'
import type { EngineSupervisor } from '#main/engine/engine.ts'
import type { Send } from '#main/engine/send.ts'

export interface TrustNeeds {
  send: Send
  clock: Clock
  engines: { allEngines(): Pick<EngineSupervisor, 'mode' | 'connection'>[] }
}

const status = 'GET /v1/workspace/status'

export function createTrustQuestion({ send, clock, engines }: TrustNeeds) {
  const ask = createAsk(send, clock)

  /** `folder` is a real path. While nobody can say, it isn't trusted. */
  return async function isTrusted(folder: string): Promise<boolean> {
    const ready = engines.allEngines().filter((engine) => engine.connection())
    const own = ready.find(({ mode }) => mode.kind === 'launch' && mode.workspace === folder)
    const connection = (own ?? ready[0])?.connection()
    if (!connection) return false
    const url = new URL(status.slice('GET '.length), connection.endpoint)
    url.searchParams.set('workspace', folder)
    const headers = { authorization: `Bearer ${connection.token}` }
    const reply = await ask(url, { headers, limitMs: 10_000 }).catch(() => null)
    const answer = reply?.ok ? read(workspaceLines[status].answer, reply.body) : null
    // One that doesn't know the other folder tells of its own.
    return answer?.workspace === folder && answer.workspace_trusted === true
  }
}
