/** What the host hears from its pages, by channel. */
import type { HeldPage } from '#desktop/chromium/pages/page.ts'
import type { Bridge, Caller } from '#desktop/shell.ts'

export function createBridge(): { bridge: Bridge; join(held: HeldPage): void } {
  type Answer = Parameters<Bridge['handle']>[1]
  type Hear = Parameters<Bridge['listen']>[1]
  const answers = new Map<string, Answer>()
  const hearers = new Map<string, Set<Hear>>()

  return {
    bridge: {
      handle(channel, answer) {
        if (answers.has(channel)) throw new Error(`"${channel}" is answered already.`)
        answers.set(channel, answer)
        return () => {
          // Compares first, so that calling this late, after another answerer took the channel,
          // leaves the new one in place.
          if (answers.get(channel) === answer) answers.delete(channel)
        }
      },
      listen(channel, hear) {
        // A wrapper of its own for each call: the same function given twice is heard twice, and
        // taking one off leaves the other.
        const entry: Hear = (...given) => hear(...given)
        const list = hearers.get(channel) ?? new Set()
        hearers.set(channel, list.add(entry))
        return () => void list.delete(entry)
      },
    },
    join({ page, frames, wire }) {
      // Built for every message, because the address of the main frame changes while the page
      // lives.
      const caller = (): Caller => ({ page, frame: frames.main, url: frames.main.url })
      wire.onAsked(async ({ channel, values, answer, refuse }) => {
        try {
          const handler = answers.get(channel)
          if (!handler) throw new Error(`Nobody answers "${channel}".`)
          // Awaiting covers plain values and promises alike, so a throw and a rejection both end
          // as a refusal carrying just the message.
          answer(await handler(caller(), ...values))
        } catch (error) {
          refuse(error instanceof Error ? error.message : String(error))
        }
      })
      wire.onTold((channel, values) => {
        for (const hear of hearers.get(channel) ?? []) hear(caller(), ...values)
      })
    },
  }
}
