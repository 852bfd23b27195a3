/**
 * A screen of the agent's own: a virtual display, and behind one fence all programs that show themselves there. The display
 * runs outside of the fence, whose programs reach nothing of it but its socket.
 */
import { randomBytes } from 'node:crypto'
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { connect } from 'node:net'
import { hostname, tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Clock, pause } from '#core/clock.ts'
import { createSignal } from '#core/signal.ts'
import { cookieFile, type DisplayPlace } from '#core/x11/cookies.ts'
import { type Display, openDisplay } from '#core/x11/display.ts'
import { createHands } from '#core/x11/hands.ts'
import { watchPicture } from '#core/x11/pictures.ts'
import { createOwnTyping, type Typing } from '#core/x11/typing.ts'
import type { Run, Talk } from '#engine/run/run.ts'
import type { Reach } from '#engine/run/sandbox.ts'
import { runs } from '#engine/run/temporary.ts'
import { type Frames, openFrames } from './frames.ts'
import { beginning, opening, reading } from './inside.ts'
import { type Element, readElements } from '#core/x11/words.ts'

export const screenSize = { width: 1280, height: 800 }

export interface ScreenNeeds {
  run: Run
  clock: Clock
  folder: string
  reach: Reach
}

/** What a program has left that is no more. */
export interface Over {
  code: number
  complaint: string
}

export interface Opened {
  readonly over: Over | null
  readonly ended: Promise<Over>
}

export interface Screen extends Pick<Frames, 'read'> {
  readonly width: number
  readonly height: number
  readonly typing: Typing
  move(x: number, y: number): void
  button(button: number, down: boolean): void
  /** Begins a command line behind the fence. */
  open(line: string): Opened
  /** What stands in its windows; null where no program can say so. */
  words(): Promise<Element[] | null>
  /**
   * Completes once whatever changes from now on will be heard of: `changed` does then. So a picture that is taken in between
   * is never the last one.
   */
  follow(): Promise<{ changed: Promise<void> }>
  /** Completes with its end, whoever has ended it. */
  readonly ended: Promise<unknown>
  end(): void
}

/** By program, the package that brings it. */
const packages = { Xvfb: 'xvfb', openbox: 'openbox', bwrap: 'bubblewrap', 'dbus-daemon': 'dbus' }

/** What has to be installed first. */
export async function missingPackages(run: Run): Promise<string[]> {
  const found = await Promise.all(
    Object.entries(packages).map(async ([program, name]) => ((await run.find(program)) ? [] : [name])),
  )
  const missing = found.flat()
  return missing.length || (await run.sandbox()) !== 'none' ? missing : ['bubblewrap']
}

const patience = 20_000
const firstNumber = 100

/** With a namesake of any kind, programs would speak to that one. */
function isFree(number: number): boolean {
  const socket = `/tmp/.X11-unix/X${number}`
  const lock = `/tmp/.X${number}-lock`
  try {
    // What a killed display has left, the next one replaces.
    if (existsSync(lock) ? runs(Number(readFileSync(lock, 'utf8'))) : existsSync(socket)) return false
    return !new RegExp(`@${socket}$`, 'm').test(readFileSync('/proc/net/unix', 'utf8'))
  } catch {
    return false
  }
}

/** It lies in memory: on a disk all that moves would be written out. Those of Engines that were killed with all else go. */
function newFolder(): string {
  const around = existsSync('/dev/shm') ? '/dev/shm' : tmpdir()
  for (const name of readdirSync(around)) {
    const [, pid] = /^ridavuz-screen-(\d+)-/.exec(name) ?? []
    if (pid && !runs(Number(pid))) rmSync(join(around, name), { recursive: true, force: true })
  }
  return mkdtempSync(join(around, `ridavuz-screen-${process.pid}-`))
}

/** Takes the folder away with the display, also when we are gone by then. */
const keeper = `trap : TERM HUP INT
folder=$1; shift
"$@" & server=$!
while kill -0 $server 2>/dev/null; do wait $server; done
rm -rf "$folder"`

interface Server {
  number: number
  cookies: Uint8Array
  display: Display
  frames: Frames
  talk: Talk
}

async function startServer({ run, clock }: ScreenNeeds): Promise<Server> {
  const program = await run.find('Xvfb')
  const until = clock.elapsed() + patience
  for (let number = firstNumber; clock.elapsed() < until; number++) {
    if (!isFree(number)) continue
    const folder = newFolder()
    const cookies = cookieFile(hostname(), number, randomBytes(16))
    writeFileSync(join(folder, 'cookie'), cookies, { mode: 0o600 })
    const { width, height } = screenSize
    const talk = await run.talk({
      file: '/bin/sh',
      args: [
        ...['-c', keeper, 'sh', folder, program!, `:${number}`, '-screen', '0', `${width}x${height}x24`],
        ...['-fbdir', folder, '-nolisten', 'tcp', '-nolisten', 'local', '-noreset', '-auth', join(folder, 'cookie')],
      ],
      folder: '/',
      reach: null,
      hear() {},
    })
    let isOver = false
    void talk.ended.then(() => {
      isOver = true
      rmSync(folder, { recursive: true, force: true })
    })
    // Another one may have taken the number at this moment. Then ours ends at once.
    while (!isOver && clock.elapsed() < until) {
      const display = await openDisplay({
        name: `:${number}`,
        connect: (place: DisplayPlace) => connect(place),
        cookies,
        host: hostname(),
      }).catch(() => null)
      if (display) {
        const frames = await openFrames(join(folder, 'Xvfb_screen0'))
        return { number, cookies, display, frames, talk }
      }
      await Promise.race([pause(clock, 20), talk.ended])
    }
    talk.stop()
  }
  throw new Error('The screen didn’t start.')
}

export async function startScreen(needs: ScreenNeeds): Promise<Screen> {
  const { run, clock, folder, reach } = needs
  const { number, cookies, display, frames, talk } = await startServer(needs)
  const said = createSignal<[number: number, rest: string]>()
  const stops: (() => void)[] = [talk.stop, () => display.end(), () => void frames.end().catch(() => {})]
  const end = () => {
    for (const stop of stops.splice(0)) stop()
  }
  try {
    const hands = await createHands(display)
    if (!hands) throw new Error('The screen has no hands.')
    const typing = await createOwnTyping(display, hands, clock)

    let text = ''
    const decoder = new TextDecoder()
    const shell = await run.talk({
      file: '/bin/sh',
      args: [],
      folder,
      reach: { ...reach, shown: [...(reach.shown ?? []), `/tmp/.X11-unix/X${number}`] },
      hear(chunk) {
        text += decoder.decode(chunk, { stream: true })
        const lines = text.split('\n')
        text = lines.pop()!
        for (const line of lines) {
          const [, about, rest] = /^(\d+) (.*)$/.exec(line) ?? []
          if (about) said.tell(Number(about), rest!)
        }
      },
    })
    stops.unshift(shell.stop)
    const say = (script: string) => shell.say(Buffer.from(script))
    say(beginning({ display: `:${number}`, cookies, isRoot: process.getuid?.() === 0 }))

    const changes = createSignal()
    const watch = await watchPicture(display, display.root, changes.tell)
    if (!watch) throw new Error('The screen doesn’t tell when it changes.')
    const ended = Promise.race([talk.ended, shell.ended])
    void ended.then(end)

    let asked = 0
    const answerTo = (number: number) =>
      new Promise<string>((done) => {
        const off = said.on((about, rest) => {
          if (about !== number) return
          off()
          done(rest)
        })
        void ended.then(() => {
          off()
          done('')
        })
      })

    return {
      width: frames.width,
      height: frames.height,
      typing,
      read: frames.read,
      move: hands.move,
      button: hands.button,
      open(line) {
        const number = ++asked
        const opened: { over: Over | null; ended: Promise<Over> } = {
          over: null,
          ended: answerTo(number).then((rest) => {
            const [code = '', ...complaint] = rest.split(' ')
            return (opened.over = { code: Number(code), complaint: complaint.join(' ').trim() })
          }),
        }
        say(opening(number, line))
        return opened
      },
      async words() {
        const number = ++asked
        const answer = answerTo(number)
        say(reading(number))
        return readElements(await Promise.race([answer, pause(clock, patience).then(() => '')]))
      },
      async follow() {
        const changed = new Promise<void>((done) => {
          const off = changes.on(() => {
            off()
            done()
          })
          void ended.then(() => {
            off()
            done()
          })
        })
        await watch.next()
        return { changed }
      },
      ended,
      end,
    }
  } catch (error) {
    end()
    throw error
  }
}
