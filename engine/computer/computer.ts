/**
 * The agent's own computer: one screen for this Engine, which one conversation at a time works on and the person can watch.
 *
 *   tool.ts     what the model does there          viewer.ts, socket.ts    how others see it
 *   screen.ts   the display and its fence          frames.ts               its pixels
 *   inside.ts   what runs behind the fence
 */
import { randomBytes } from 'node:crypto'
import type { Clock } from '#core/clock.ts'
import { computerLines } from '#core/engine/computer.ts'
import type { Turn } from '#engine/agent/provider.ts'
import { answers } from '#engine/http/answers.ts'
import { ok, problem, type Route, type Upgrade } from '#engine/http/route.ts'
import { enterFenced } from '#engine/tools/fence/fence.ts'
import type { Workspaces } from '#engine/workspace/workspaces.ts'
import { missingPackages, type Screen, startScreen } from './screen.ts'
import { acceptSocket } from './socket.ts'
import { createViewer } from './viewer.ts'
import type { Element } from '#core/x11/words.ts'

export interface ComputerNeeds {
  workspaces: Workspaces
  clock: Clock
  titleOf(thread: string): string | null
}

/** A conversation at the screen. */
export interface Seat {
  readonly screen: Screen
  /** The person lets it use mouse and keys there. */
  mayAct: boolean
  /** What the model knows to stand there. */
  known: readonly Element[]
  /** What it has opened and hasn't heard yet to have failed, in words. */
  failures: string[]
}

interface Held {
  thread: string
  rights: string
  /** Ends with the turn that was last at work there. */
  signal: AbortSignal
  seat: Promise<Seat>
  isReady: boolean
}

/** Without a call and without anybody who watches. */
const longestRest = 10 * 60_000
const ticketLife = 30_000

export type Computer = ReturnType<typeof createComputer>

export function createComputer({ workspaces, clock, titleOf }: ComputerNeeds) {
  let held: Held | null = null
  let viewers = 0
  let cancelRest = () => {}
  const tickets = new Map<string, () => void>()

  function rest() {
    cancelRest()
    cancelRest = held && viewers === 0 ? clock.after(longestRest, () => void end()) : () => {}
  }

  async function end() {
    const last = held
    held = null
    cancelRest()
    const seat = await last?.seat.catch(() => null)
    seat?.screen.end()
    await seat?.screen.ended
  }

  async function begin(folder: string, last: Promise<unknown>, reach: Parameters<typeof startScreen>[0]['reach']) {
    await last
    const missing = await missingPackages(workspaces.run)
    if (missing.length > 0) {
      throw new Error(`There is no screen yet. The person has to install ${missing.join(', ')}: tell them.`)
    }
    const screen = await startScreen({ run: workspaces.run, clock, folder, reach })
    return { screen, mayAct: false, known: [], failures: [] }
  }

  /** Its rights there are those of its commands, but never all that the person has. */
  async function take(turn: Turn): Promise<Seat> {
    const fence = await enterFenced(workspaces, turn.workspace!, 'ask', turn.bounds?.())
    const reach = await fence.reach(turn.signal)
    if (held && held.thread !== turn.threadId && !held.signal.aborted) {
      throw new Error(`“${titleOf(held.thread) ?? 'Another conversation'}” is at work on the screen. Try again later.`)
    }
    const rights = JSON.stringify([fence.inside.root, fence.isTrusted, fence.rules])
    if (held?.thread !== turn.threadId || held.rights !== rights) {
      const seat = begin(fence.inside.root, end(), reach)
      const now: Held = { thread: turn.threadId, rights, signal: turn.signal, seat, isReady: false }
      held = now
      const forget = () => {
        if (held === now) held = null
      }
      seat.then(({ screen }) => {
        now.isReady = true
        void screen.ended.then(forget)
      }, forget)
    }
    held.signal = turn.signal
    rest()
    return held.seat
  }

  const routes: Route[] = [
    ...answers(computerLines, {
      'GET /v1/computer': () => ok({ display: { available: held?.isReady ?? false } }),
    }),
    {
      method: 'POST',
      path: '/v1/computer/display/tickets',
      handle() {
        if (!held?.isReady) return problem(409, 'no_display', 'The agent uses no screen now.')
        const ticket = randomBytes(24).toString('base64url')
        tickets.set(
          ticket,
          clock.after(ticketLife, () => tickets.delete(ticket)),
        )
        return { status: 201, body: { ticket } }
      },
    },
  ]

  /** Whoever has a ticket has shown the Engine's token for it. A page of the web has none, and says where it is from. */
  const watch: Upgrade = {
    path: '/v1/computer/display',
    async enter(request, stream) {
      const ticket = URL.parse(request.url ?? '', 'http://engine')?.searchParams.get('ticket') ?? ''
      const forget = tickets.get(ticket)
      tickets.delete(ticket)
      forget?.()
      const seat = forget && request.headers.origin === undefined ? await held?.seat.catch(() => null) : null
      if (!seat) return false
      let isOver = false
      const socket = acceptSocket(request, stream, {
        hear: (bytes) => viewer?.hear(bytes),
        ended() {
          if (isOver) return
          isOver = true
          viewers--
          rest()
        },
      })
      if (!socket) return false
      viewers++
      rest()
      void seat.screen.ended.then(socket.end)
      const viewer = createViewer(seat.screen, { send: socket.send, fail: socket.end })
      return true
    },
  }

  return {
    routes,
    watch,
    take,
    /** A call is over: from now on it may rest. */
    rest,
    /** The conversation is gone, and what it has open there with it. */
    forget: (thread: string) => void (held?.thread === thread && end()),
    end,
  }
}
