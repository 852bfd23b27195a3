/** Turns lines of the channel table into functions. */
import type { HostPort } from '#core/bridge/port.ts'
import type { Answer, Ask, ChannelPort, Hear, Invocation, Message, Push, Tell, Values } from '#core/channels/types.ts'

const earlyPushes = 8

/** Channels on which a page says nothing but their name. */
type Bare = { [Name in Invocation]: Values<Name> extends [] ? Name : never }[Invocation]

export function createWire(port: HostPort) {
  const wire = port as ChannelPort
  return {
    wire,
    /** Pages use these as listeners, too: the event that they are given then is not for the host. */
    call:
      <Name extends Bare>(channel: Name): Ask<Name> =>
      () =>
        port.invoke(channel) as Promise<Answer<Name>>,
    /** The host wants to see the first `named` values: null stands for those that the page left out. */
    ask:
      <Name extends Exclude<Invocation, Bare>>(channel: Name, named = 0): Ask<Name> =>
      (...given) => {
        const values: unknown[] = [...given]
        while (values.length < named) values.push(null)
        while (values.length > named && values.at(-1) === undefined) values.pop()
        return wire.invoke(channel, ...(values.map((value) => value ?? null) as Values<Name>))
      },
    tell:
      <Name extends Message>(channel: Name): Tell<Name> =>
      (...values) =>
        wire.send(channel, ...values),
    hear:
      <Name extends Push>(channel: Name): Hear<Name> =>
      (listener) =>
        wire.listen(channel, listener),
    /** For texts that can come before anybody listens, as soon as the page has loaded: the first listener gets them. */
    hearFromStart(channel: Push): (listener: (text: string) => void) => () => void {
      const listeners = new Set<(text: string) => void>()
      let early: string[] | null = []
      port.listen(channel, (text) => {
        if (typeof text !== 'string') return
        if (early && early.length < earlyPushes) early.push(text)
        else for (const hear of [...listeners]) hear(text)
      })
      const giveEarly = () => {
        if (listeners.size === 0) return
        const waited = early ?? []
        early = null
        for (const text of waited) for (const hear of [...listeners]) hear(text)
      }
      return (listener) => {
        const entry = (text: string) => listener(text)
        listeners.add(entry)
        // Not at once: who listens is often still being made.
        queueMicrotask(giveEarly)
        return () => void listeners.delete(entry)
      }
    },
  }
}
