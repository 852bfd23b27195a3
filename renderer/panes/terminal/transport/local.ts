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
  /** How much room it has on the page. */
  let room: TerminalSize

  return {
    end,
    clear: () => void api.clear(id).catch(nothing),
    input(text) {
      if (isReplaying) return
      for (const piece of textPieces(text, INPUT_PIECE)) {
        writing = writing.then(() => api.write(id, piece)).catch(nothing)
      }
    },
    resize(size) {
      if (isReplaying) return
      room = size
      cancelResize()
      cancelResize = clock.after(resizeAfterMs, () => void api.resize(id, size).catch(nothing))
    },

    open(sink, size: TerminalSize) {
      room = size
      let isOpen = true
      /** Null once the host has answered. */
      let early: TerminalEvent[] | null = []
      let shown = 0
      /** Written, and not shown yet. */
      let behind = 0
      let leaving: Promise<unknown> | null = null

      /** In a window that nobody sees the emulator gets hardly any time, and the shell would wait for it. */
      function leave() {
        leaving ??= api.detach(id).catch(nothing)
      }

      function hear(event: TerminalEvent) {
        if (event.kind === 'exit') return sink.gone(null)
        heard()
        if (document.hidden) leave()
        if (leaving) return
        const { length } = event.data
        behind += length
        sink.write(event.data, () => {
          behind -= length
          shown += length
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
        isReplaying = true
        sink.replay(attached.replay, attached.size, () => {
          isReplaying = false
        })
        const waiting = early ?? []
        early = null
        for (const event of waiting) hear(event)
        if (waiting.some(({ kind }) => kind === 'exit')) return
        if (attached.running) void api.resize(id, room).catch(nothing)
        else sink.gone(null)
      }
      void attach()

      async function look() {
        if (document.hidden) return behind > 0 && leave()
        await leaving
        if (!isOpen || !leaving) return
        leaving = null
        early = []
        void attach()
      }
      document.addEventListener('visibilitychange', look)

      return () => {
        document.removeEventListener('visibilitychange', look)
        isOpen = false
        isReplaying = true
        cancelResize()
        off()
        void api.detach(id).catch(nothing)
      }
    },
  }
}
