/**
 * The bridge to the person's own screen: the only one that touches it. It asks them for each program, stops as soon as they
 * take the mouse, and shows nothing that wasn't allowed.
 *
 *   line.ts      how Engines reach it          screen.ts      eyes and hands, each press checked
 *   acts.ts      what an agent can do there    programs.ts    which program is which
 *   mark.ts      the line around the screen    words.ts       what stands there, in words
 */
import { randomUUID } from 'node:crypto'
import { onTheBeat, pause, systemClock } from '#core/clock.ts'
import type { PendingConsent } from '#core/records/computerUse.ts'
import { z } from '#core/schema.ts'
import { createSignal } from '#core/signal.ts'
import { whileOn } from '#core/whileOn.ts'
import { ScreenInput } from '#core/x11/use.ts'
import { personsDisplay } from '#desktop/system/display.ts'
import type { BridgeNeeds, ComputerUseBridge, ComputerUseBridgeStatus } from '#main/computerUse/bridge.ts'
import { createActs, type Session } from './acts.ts'
import { listen } from './line.ts'
import { showMark } from './mark.ts'
import { createPrograms, type Program } from './programs.ts'
import { letGoOfAll, openPersonScreen, type PersonScreen } from './screen.ts'

/** Which conversation asks, as the Engine says. */
const About = z.object({ conversation: z.string(), title: z.string(), turn: z.string() })

const consentPatience = 5 * 60_000
/** So long the person's hands have to rest before the agent begins. */
const restMs = 1000
const pointerMs = 100
/** Without any call. */
const screenRestMs = 60_000

const stopped =
  'The person has ended the use of their screen for this turn. Go on without it, or end and say why you need it.'

export async function createBridgeServer(needs: BridgeNeeds): Promise<ComputerUseBridge> {
  const { environment, hostTranslate, logError, onStateChange } = needs
  const clock = systemClock
  const programs = createPrograms(environment)
  /** By conversation, the programs that the person has allowed, by their keys. */
  const allowed = new Map<string, Map<string, string>>()
  const sessions = new Map<string, Session>()
  const stoppedTurns = new Set<string>()
  const news = createSignal()
  let line: Awaited<ReturnType<typeof listen>> | null = null
  let screen: Promise<PersonScreen> | null = null
  let mark: Awaited<ReturnType<typeof showMark>> | null = null
  let isPaused = false
  /** Only because their hands were on the way to the question. */
  let isForAnswer = false
  /** The person's hands have rested: from now on they take over. */
  let isArmed = false
  let touchedAt = Number.NEGATIVE_INFINITY
  const calls = new Set<Pick<Session, 'turn'>>()
  /** What still runs was told to end. */
  let isEnding = false
  let control = new AbortController()
  let cancelRest = () => {}
  let question: { consent: PendingConsent; decide(allow: boolean): void } | null = null

  const status = (): ComputerUseBridgeStatus => ({
    running: line !== null,
    mode: line === null ? 'stopped' : isPaused ? 'paused' : 'ready',
    cleanupPending: isEnding,
    sessions: [...sessions.values()].map(({ conversation, action }) => ({
      sessionId: conversation,
      target: [...(allowed.get(conversation)?.values() ?? [])].join(', ') || null,
      mode: isPaused ? 'paused' : 'ready',
      action,
    })),
    pendingConsent: question?.consent ?? null,
  })

  function changed() {
    news.tell()
    onStateChange(status())
    return status()
  }

  const next = () =>
    new Promise<void>((done) => {
      const off = news.on(() => {
        off()
        done()
      })
    })

  // The screen, for as long as somebody uses it --------------------------------------------------------------------------

  function openScreen(): Promise<PersonScreen> {
    if (screen) return screen
    const own: Promise<PersonScreen> = (async () => {
      const display = await personsDisplay(environment)
      if (!display) throw new Error('The person’s screen can’t be reached.')
      const opened = await openPersonScreen({ display, clock, programs })
      opened.onPerson(touched)
      display.onEnd(forget)
      return opened
    })()
    /** Another one may be open by then. */
    function forget() {
      if (screen !== own) return
      screen = null
      endSessions(() => true)
    }
    own.catch(forget)
    screen = own
    return own
  }

  async function closeScreen() {
    const last = screen
    screen = null
    const opened = await last?.catch(() => null)
    opened?.end()
  }

  function touched() {
    touchedAt = clock.elapsed()
    if (!isArmed || isPaused) return
    pauseAll()
    isForAnswer = question !== null
  }

  function pauseAll() {
    if (sessions.size === 0) return
    isPaused = true
    isForAnswer = false
    for (const session of sessions.values()) session.wasAway = session.isElsewhere = true
    mark?.say('paused')
    changed()
  }

  /** How long their hands still have to rest. */
  const restLeft = () => restMs - (clock.elapsed() - touchedAt)

  /** What they have just pressed was meant for us, and is no taking over. */
  function expectRest() {
    isArmed = false
    touchedAt = clock.elapsed()
  }

  function goOn() {
    isPaused = false
    expectRest()
    mark?.say('ready')
  }

  async function followPointer(of: PersonScreen) {
    while (sessions.size > 0 && !of.display.ended) {
      await of.comparePointer().catch(() => {})
      isArmed ||= !isPaused && restLeft() <= 0
      await pause(clock, pointerMs)
    }
  }

  function restLater() {
    cancelRest()
    if (calls.size > 0 || sessions.size > 0 || !screen) return
    cancelRest = clock.after(onTheBeat(clock, screenRestMs), () => void closeScreen())
  }

  // Who uses it -----------------------------------------------------------------------------------------------------------

  async function beginSession(of: PersonScreen, session: Session, signal: AbortSignal) {
    // Whoever has gone meanwhile would end it no more.
    signal.throwIfAborted()
    if (sessions.get(session.conversation) === session) return
    const isFirst = sessions.size === 0
    sessions.set(session.conversation, session)
    if (isFirst) {
      expectRest()
      void followPointer(of)
      const shown = await showMark(of.display, clock, of.own)
      // All may be over by now, or begun anew.
      if (sessions.size > 0 && !mark) mark = shown
      else shown.end()
      if (isPaused) mark?.say('paused')
    }
    changed()
  }

  function endSessions(which: (session: Session) => boolean) {
    const ending = [...sessions.values()].filter(which)
    if (!ending.length) return
    for (const { conversation } of ending) sessions.delete(conversation)
    if (sessions.size === 0) {
      isPaused = false
      mark?.end()
      mark = null
    }
    changed()
    restLater()
  }

  async function untilFree(turn: string, signal: AbortSignal) {
    for (;;) {
      signal.throwIfAborted()
      if (stoppedTurns.has(turn)) throw new Error(stopped)
      const rest = restLeft()
      if (isPaused) {
        await whileOn(signal, next())
      } else if (!isArmed && rest > 0) {
        await whileOn(signal, Promise.race([pause(clock, rest), next()]))
      } else {
        isArmed = true
        return
      }
    }
  }

  /** One question after another. No answer is none. */
  async function ask(program: Program, reason: string, { conversation, title, turn }: Session, signal: AbortSignal) {
    while (question) {
      await whileOn(signal, next())
      if (stoppedTurns.has(turn)) throw new Error(stopped)
    }
    if (allowed.get(conversation)?.has(program.key)) return true
    let cancel = () => {}
    const answer = new Promise<boolean>((decide) => {
      cancel = clock.after(consentPatience, () => decide(false))
      question = {
        decide,
        consent: {
          id: randomUUID(),
          expiresAt: clock.now() + consentPatience,
          headline: hostTranslate('computer_use.ask', { conversation: title, program: program.name }),
          reason,
          lines: [hostTranslate('computer_use.ask.sees'), hostTranslate('computer_use.ask.takes_over')],
        },
      }
    })
    changed()
    try {
      return await whileOn(signal, answer)
    } finally {
      cancel()
      question = null
      changed()
    }
  }

  function allow(program: Program, { conversation }: Session) {
    const own = allowed.get(conversation) ?? new Map<string, string>()
    allowed.set(conversation, own.set(program.key, program.name))
  }

  const acts = createActs({
    ...{ clock, environment, programs, openScreen, untilFree, ask, allow },
    mayUse: (conversation: string) => (program: Program) => allowed.get(conversation)?.has(program.key) ?? false,
    hasAny: (conversation) => allowed.has(conversation),
    begin: beginSession,
  })

  async function answer(name: string, input: unknown, about: unknown, from: object, signal: AbortSignal) {
    const asking: Session = { ...About.parse(about), from, action: null, wasAway: false, isElsewhere: true }
    const { conversation, turn } = asking
    if (name === 'turn_over') {
      stoppedTurns.delete(turn)
      endSessions((session) => session.turn === turn)
      return { text: 'Done.' }
    }
    if (stoppedTurns.has(turn)) throw new Error(stopped)
    const known = sessions.get(conversation)
    const session = known?.turn === turn ? known : asking
    const say = (action: string | null) => {
      session.action = action
      if (sessions.get(conversation) === session) changed()
    }
    const call = { turn }
    calls.add(call)
    cancelRest()
    try {
      const given = ScreenInput.parse(input)
      say(given.action)
      return await acts(given, session, AbortSignal.any([signal, control.signal]))
    } finally {
      calls.delete(call)
      say(null)
      news.tell()
      restLater()
    }
  }

  /** Ends the use for the turns that run, and completes once nothing is held any more. */
  async function stopControl() {
    // Others may begin meanwhile.
    const ending = [...calls]
    const isHeld = () => ending.some((call) => calls.has(call))
    for (const { turn } of [...sessions.values(), ...ending]) stoppedTurns.add(turn)
    control.abort(new Error(stopped))
    control = new AbortController()
    isEnding = isHeld()
    endSessions(() => true)
    while (isHeld()) await next()
    isEnding = false
    return changed()
  }

  return {
    socketPath: needs.socketPath,
    status,
    async start() {
      if (line) return status()
      const display = await personsDisplay(environment)
      if (!display) throw new Error('The person’s screen can’t be reached.')
      // What a killed host has held stays pressed until somebody lets go.
      await letGoOfAll(display)
      display.end()
      line = await listen(needs.socketPath, {
        mayEnter: needs.mayEnter,
        answer: ({ name, input, about }, from, signal) => answer(name, input, about, from, signal),
        gone: (from) => endSessions((session) => session.from === from),
      })
      return status()
    },
    async stop() {
      const last = line
      line = null
      await stopControl()
      await last?.end().catch((error) => logError('Computer Use line', error))
      cancelRest()
      await closeScreen()
      return status()
    },
    async pause() {
      pauseAll()
      return status()
    },
    async resume() {
      goOn()
      return changed()
    },
    stopControl,
    async revokeAll() {
      allowed.clear()
      return stopControl()
    },
    respondConsent(id, allow) {
      if (question?.consent.id === id) {
        question.decide(allow)
        if (isForAnswer) goOn()
        else expectRest()
      }
      return { state: status() }
    },
  }
}
