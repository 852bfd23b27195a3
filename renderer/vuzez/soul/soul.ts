/** The Vuzez's standing instructions, as the Engine has them; failing that, as its other self in the person's account does. */
import { useEffect, useState } from 'react'
import { createStore } from 'zustand/vanilla'
import { useStore } from 'zustand'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { Soul } from '#core/engine/ossels.ts'
import { ask } from '#renderer/foundation/failure/ask.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { usePolledEngineResource } from '#renderer/foundation/state/polled/usePolledEngineResource.ts'
import { listAccountAgents, updateAccountAgent } from '#renderer/vuzez/crew/accountAgents.ts'
import { personIn } from '#renderer/vuzez/crew/sync.ts'

export interface SoulDocument extends Omit<Soul, 'writable'> {
  writable?: boolean | undefined
  /** Where it is the account's, and of which revision. */
  agent?: { id: string; person: string; revision: number | null } | undefined
}

/** How often it was changed from this page: each time everybody reads it again. */
const changes = createStore(() => ({ count: 0 }))

export const notifySoulChanged = (): void => changes.setState(({ count }) => ({ count: count + 1 }))

const pollMs = 5000

/** Undefined until it was read, null when it can't be. What was read stays while the Engine is away. */
export function useSoulDocument(): SoulDocument | null | undefined {
  const seq = useStore(changes, ({ count }) => count)
  const { data, status } = usePolledEngineResource('GET /v1/vuzez/soul', {}, { poll: pollMs, seq })
  // Of an Engine that is on its way nobody can say yet that it has none.
  const isSettled = useHost(({ state }) => !['starting', 'reconnecting'].includes(state.engine.state))
  const theirs = useAccountSoul(isSettled && status !== null && !data?.writable, data, seq)
  return theirs ?? data ?? (status === null || !isSettled ? undefined : null)
}

function useAccountSoul(isWanted: boolean, own: Soul | null, seq: number): SoulDocument | null {
  const api = useHost(({ api }) => api)
  const person = useHost(({ state }) => personIn(state))
  const [soul, setSoul] = useState<SoulDocument | null>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: after a change it is another one
  useEffect(() => {
    let isOver = false
    if (isWanted && person !== null) {
      void listAccountAgents(api, person).then((agents) => {
        const agent = agents?.find(({ isMain }) => isMain) ?? agents?.[0]
        if (!agent || isOver) return
        const { id, instructions, revision } = agent
        setSoul({
          text: instructions || own?.text || '',
          path: own?.path ?? `cloud://agents/${id}/SOUL.md`,
          revision: `${revision ?? 0}`,
          writable: true,
          agent: { id, person, revision },
        })
      })
    }
    return () => {
      isOver = true
    }
  }, [isWanted, api, person, own, seq])
  return isWanted && soul?.agent?.person === person ? soul : null
}

export type SoulOutcome = 'saved' | 'conflict' | 'failed'

/** `base` is what the text was made of. */
export async function saveSoulDocument(
  api: Pick<HostApi, 'request'>,
  { agent, revision }: SoulDocument,
  text: string,
): Promise<SoulOutcome> {
  const outcome = agent
    ? (await updateAccountAgent(api, agent.id, { instructions: text }, agent.revision, agent.person)).status
    : await saveInEngine(api, revision, text)
  if (outcome !== 'failed') notifySoulChanged()
  return outcome
}

async function saveInEngine(api: Pick<HostApi, 'request'>, ifMatch: string, text: string): Promise<SoulOutcome> {
  const { answer, body } = await ask(api, 'PUT /v1/vuzez/soul', { body: { text }, ifMatch })
  if (answer?.status === 412) return 'conflict'
  return body?.text === text ? 'saved' : 'failed'
}
