/** The person's own shell, in the host. It tells what it writes; the page confirms what it has shown. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { type Clock, systemClock } from '#core/clock.ts'
import { type TerminalEvent, type TerminalSize, textPieces } from '#core/records/terminals.ts'
import { INPUT_PIECE, type TerminalTransport } from './transport.ts'

export type LocalTerminals = NonNullable<HostApi['terminal']>

interface Handlers {
  end(): Promise<boolean>
  /** It has written something, now or before: it hears what is typed. */
  heard?(): void
  clock?: Clock
}

const acknowledgeEvery = 32_768
const resizeAfterMs = 80
const nothing = () => {}

export function LocalTerminalTransport(
  api: LocalTerminals,
  id: string,
  { end, heard = nothing, clock = systemClock }: Handlers,
): TerminalTransport {
  let writing: Promise<unknown> = Promise.resolve()
  let cancelResize = nothing
  /** What was there before is being drawn. The emulator would answer the questions in it anew, and the shell run that. */
  let isReplaying = true

  return {
    end,
    input(text) {
      if (isReplaying) return
      for (const piece of textPieces(text, INPUT_PIECE)) {
        writing = writing.then(() => api.write(id, piece)).catch(nothing)
      }
    },
    resize(size) {
      if (isReplaying) return
      cancelResize()
      cancelResize = clock.after(resizeAfterMs, () => void api.resize(id, size).catch(nothing))
    },

    open(sink, size: TerminalSize) {
      let isOpen = true
      /** Null once the host has answered. */
      let early: TerminalEvent[] | null = []
      let shown = 0

      function hear(event: TerminalEvent) {
        if (event.kind === 'exit') return sink.gone(null)
        heard()
        sink.write(event.data, () => {
          shown += event.data.length
          if (shown < acknowledgeEvery || !isOpen) return
          void api.ack(id, shown).catch(nothing)
          shown = 0
        })
      }
      const off = api.onEvent((event) => {
        if (event.id === id) early ? early.push(event) : hear(event)
      })

      async function attach() {
        const attached = await api.attach(id).catch(() => null)
        if (!isOpen) return
        if (!attached) return sink.gone(null)
        if (attached.trimmed) sink.trimmed()
        if (attached.replay) heard()
        sink.replay(attached.replay, attached.size, () => {
          isReplaying = false
        })
        const waiting = early ?? []
        early = null
        for (const event of waiting) hear(event)
        if (waiting.some(({ kind }) => kind === 'exit')) return
        if (attached.running) void api.resize(id, size).catch(nothing)
        else sink.gone(null)
      }
      void attach()

      return () => {
        isOpen = false
        isReplaying = true
        cancelResize()
        off()
        void api.detach(id).catch(nothing)
      }
    },
  }
}
