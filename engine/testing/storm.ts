import { setTimeout as wait } from 'node:timers/promises'
import type { ThreadSnapshot } from '#engine/records.ts'
import type { createEngines, TestEngine } from './engines.ts'

export interface Storm {
  seconds: number
  engines: number
  threads: number
  /** Readers of each conversation. */
  followers: number
  /** Milliseconds from one SIGKILL to the next, at the most. */
  killEvery: number
}

export interface Outcome {
  /** What must never happen; empty when all is well. */
  findings: string[]
  kills: number
  events: number
  turns: number
  steers: number
}

/**
 * Several Engines on one store, killed at random moments while they work, are written to and are read. Afterwards
 * every message sent is there once, every turn has ended, and every reader has heard each event once and in order.
 */
export async function storm(group: Awaited<ReturnType<typeof createEngines>>, settings: Storm): Promise<Outcome> {
  const findings: string[] = []
  const outcome: Outcome = { findings, kills: 0, events: 0, turns: 0, steers: 0 }
  const over = new AbortController()
  const living: TestEngine[] = await Promise.all(Array.from({ length: settings.engines }, () => group.start()))
  const any = () => living[Math.floor(Math.random() * living.length)]!
  const threads = await Promise.all(Array.from({ length: settings.threads }, () => any().createThread()))
  const until = Date.now() + settings.seconds * 1000
  const sent = new Map(threads.map((thread) => [thread, new Set<string>()]))
  const steered = new Map(threads.map((thread) => [thread, new Set<string>()]))
  const lastHeard = new Map<string, number[]>()

  async function killer() {
    while (Date.now() < until) {
      await wait(Math.random() * settings.killEvery)
      const at = Math.floor(Math.random() * living.length)
      await living[at]?.kill()
      outcome.kills++
      living[at] = await group.start()
    }
  }

  /** Sends with one key until somebody answers, sometimes to two Engines at once, as a page whose answer was lost. */
  async function sender(thread: string, number: number) {
    for (let n = 0; Date.now() < until; n++) {
      const key = `${thread}-${number}-${n}`
      const prompt = [`count ${Math.floor(Math.random() * 1200)}`, 'steers 30', 'say done'][
        Math.floor(Math.random() * 3)
      ]!
      let status = 0
      for (let tries = 0; !status && tries < 50; tries++) {
        const asked = Math.random() < 0.3 ? [any(), any()] : [any()]
        const replies = await Promise.allSettled(asked.map((engine) => engine.send(thread, prompt, key)))
        const known = replies.flatMap((reply) => (reply.status === 'fulfilled' ? [reply.value] : []))
        const started = known.find((reply) => reply.status === 200)
        if (started && known.some((reply) => reply.status === 200 && reply.body.turn.id !== started.body.turn.id)) {
          findings.push(`Key ${key} started two turns.`)
        }
        status = started?.status ?? known[0]?.status ?? 0
        // Busy may mean that an earlier try of ours has started it.
        if (status === 409) {
          const path = `/v1/threads/${thread}/turn-operations/${key}`
          status = await any()
            .ask('GET', path)
            .then(({ status }) => (status === 200 ? 200 : 409))
            .catch(() => 0)
        }
        if (!status) await wait(20)
      }
      if (status === 200) {
        sent.get(thread)?.add(key)
        await steer(thread, key)
      } else if (status !== 409) findings.push(`${key} was answered with ${status}.`)
      await wait(Math.random() * 60)
    }
  }

  async function steer(thread: string, key: string) {
    try {
      const turn = await any().ask('GET', `/v1/threads/${thread}/turn-operations/${key}`)
      const words = `say ${key} again`
      const reply = await any().ask('POST', `/v1/threads/${thread}/turns/${turn.body.id}/steer`, { prompt: words })
      if (reply.status === 200) steered.get(thread)?.add((reply.body.item_ids as string[]).at(-1)!)
    } catch {
      // The Engine was killed; whether the words arrived is not known, and nobody was told that they did.
    }
  }

  async function follower(thread: string, heard: number[], place: number) {
    while (!over.signal.aborted) {
      try {
        for await (const event of any().events(thread, heard[place], over.signal)) {
          if (event.event === 'stream.end') break
          const last = heard[place]!
          if (event.seq !== last + 1 || event.previous_seq !== last) {
            findings.push(`${thread}: ${event.seq} (after ${event.previous_seq}) came after ${last}.`)
          }
          heard[place] = event.seq
          outcome.events++
        }
      } catch {
        await wait(5)
      }
    }
  }

  const following = threads.flatMap((thread) => {
    const heard = Array.from({ length: settings.followers }, () => 0)
    lastHeard.set(thread, heard)
    return heard.map((_, place) => follower(thread, heard, place))
  })
  await Promise.all([killer(), ...threads.flatMap((thread) => [sender(thread, 1), sender(thread, 2)])])

  const snapshots = await atRest(threads, any)
  await untilAllIsHeard(snapshots, lastHeard)
  over.abort()
  await Promise.all(following)
  for (const [at, thread] of threads.entries()) {
    const snapshot = snapshots[at]
    if (!snapshot) {
      findings.push(`${thread} never came to rest.`)
      continue
    }
    findings.push(...check(snapshot, lastHeard.get(thread) ?? [], sent.get(thread)!.size, steered.get(thread)!))
    outcome.turns += snapshot.turns.length
    outcome.steers += steered.get(thread)!.size
  }
  return outcome
}

async function atRest(threads: string[], any: () => TestEngine) {
  const rested = async (thread: string) => {
    for (let tries = 0; tries < 100; tries++) {
      const snapshot = await any().snapshot(thread)
      if (snapshot.turns.every((turn) => turn.status !== 'in_progress')) return snapshot
      await wait(100)
    }
    return null
  }
  return Promise.all(threads.map(rested))
}

/** Readers are behind by what is on its way to them. One that never catches up is a finding of the check. */
async function untilAllIsHeard(snapshots: (ThreadSnapshot | null)[], lastHeard: Map<string, number[]>) {
  const isBehind = (snapshot: ThreadSnapshot | null) =>
    snapshot && lastHeard.get(snapshot.thread.id)?.some((seq) => seq < snapshot.latest_seq)
  for (let tries = 0; tries < 150 && snapshots.some(isBehind); tries++) await wait(100)
}

function check(
  { thread, turns, items, latest_seq }: ThreadSnapshot,
  heard: number[],
  sent: number,
  steers: Set<string>,
) {
  const findings: string[] = []
  if (heard.some((seq) => seq !== latest_seq))
    findings.push(`${thread.id}: heard ${heard}, but there are ${latest_seq}.`)
  if (turns.length !== sent)
    findings.push(`${thread.id}: ${sent} messages were taken, ${turns.length} turns are there.`)
  for (const item of items) {
    if (item.status === 'in_progress' || item.status === 'queued') findings.push(`${item.id} is still ${item.status}.`)
    const numbers = item.kind === 'agent_message' && /^1 /.test(item.detail ?? '') ? item.detail?.trim().split(' ') : []
    if (numbers?.some((number, at) => Number(number) !== at + 1)) findings.push(`${item.id} has a hole: ${item.detail}`)
  }
  const known = new Set(items.map((item) => item.id))
  for (const id of steers) if (!known.has(id)) findings.push(`${id}: words that were taken are gone.`)
  return findings
}
