/** Asks the Engine of a cloud computer. */
import type { Machine } from './machine.ts'

export interface Told {
  status: number
  // biome-ignore lint/suspicious/noExplicitAny: it is passed on, and pages read it with care
  body: any
}

export interface EngineEvent {
  seq: number
  previous_seq?: number | null
  event: string
  turn_id?: string
  item_id?: string
  payload?: unknown
}

export const isDone = (answer: Told | null): answer is Told => answer !== null && answer.status < 300

/** The record of a conversation, for all who take part: what its project tells the agent isn't meant for them. */
export const withoutBrief = ({ system_prompt: _, ...record }: { system_prompt?: unknown }): object => record

const patienceMs = 30_000

const headersFor = ({ token }: Machine) => ({
  authorization: `Bearer ${token}`,
  'content-type': 'application/json',
})

/** Null when it doesn't answer. `revision`: what a change is based on. */
export async function ask(
  machine: Machine,
  method: string,
  path: string,
  body?: unknown,
  revision?: string,
  patience = patienceMs,
): Promise<Told | null> {
  try {
    const answer = await fetch(machine.url + path, {
      method,
      headers: { ...headersFor(machine), ...(revision !== undefined && { 'if-match': `"${revision}"` }) },
      ...(body !== undefined && { body: JSON.stringify(body) }),
      signal: AbortSignal.timeout(patience),
    })
    return { status: answer.status, body: await answer.json().catch(() => null) }
  } catch {
    return null
  }
}

/** What happens in a conversation there after an event, for as long as the line holds. */
export async function* eventsOf(machine: Machine, thread: string, since: number, signal: AbortSignal) {
  const path = `/v1/threads/${encodeURIComponent(thread)}/events?since_seq=${since}`
  const answer = await fetch(machine.url + path, { headers: headersFor(machine), signal })
  if (!answer.ok || !answer.body) throw new Error(`The events were refused with ${answer.status}.`)
  let rest = ''
  for await (const piece of answer.body.pipeThrough(new TextDecoderStream())) {
    const told = (rest + piece).split('\n\n')
    rest = told.pop()!
    for (const one of told) {
      const data = /^data: (.*)$/m.exec(one)?.[1]
      if (data) yield JSON.parse(data) as EngineEvent
    }
  }
}
