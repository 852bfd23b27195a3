/** Terminals on Linux and macOS. Only their opening is native code: the programs in them start like all others. */
import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { closeSync, constants, openSync, readFileSync, readlinkSync, write, writeSync } from 'node:fs'
import { createRequire } from 'node:module'
import { constants as system } from 'node:os'
import { basename, isAbsolute } from 'node:path'
import { StringDecoder } from 'node:string_decoder'
import { ReadStream } from 'node:tty'
import type { Clock } from '#core/clock.ts'
import { openTerminals, withoutTerminals } from '#desktop/system/handedDown.ts'
import type { StartInPty } from './ptyProgram.ts'

interface Native {
  open(columns: number, rows: number): { master: number; slave: number; pty: string }
  resize(master: number, columns: number, rows: number): void
  /** The name of the program in front; on macOS. */
  process(master: number): string
}

const linux = process.platform === 'linux'
/** For what is still to be read after the end. Who has stopped the terminal with Ctrl+S doesn't see it. */
const patienceMs = 1000
const typeAgainMs = 20

export function loadUnixPty(clock: Clock): StartInPty {
  const native: Native = createRequire(import.meta.url)('@lydell/node-pty/requireBinary.js').requireBinary('pty.node')

  return (path, args, { folder, environment, size }) => {
    if (!isAbsolute(path)) throw new Error(`Not a whole path: ${path}`)
    const { master, slave, pty } = native.open(size.cols, size.rows)
    openTerminals.add(master)
    const stream = new ReadStream(master)
    // Opened anew, because that one doesn't wait, and no program expects that of its terminal.
    closeSync(slave)
    const theirs = openSync(pty, constants.O_RDWR | constants.O_NOCTTY)
    // The first terminal that a program opens in a session of its own becomes the one that its keys come from.
    const take = `: <>${linux ? '/proc/self/fd/1' : pty}; stty iutf8 2>/dev/null; exec "$@"`
    let isOpen = true
    let cancelTyping = () => {}
    stream.on('close', () => {
      isOpen = false
      openTerminals.delete(master)
      closeSync(theirs)
      cancelTyping()
    })
    const begin = () =>
      spawn('/bin/sh', ['-c', take, 'sh', path, ...args], {
        cwd: folder,
        env: { ...environment, PWD: folder },
        detached: true,
        stdio: withoutTerminals([theirs, theirs, theirs]),
      })
    let child: ReturnType<typeof begin>
    try {
      child = begin()
    } catch (error) {
      stream.destroy()
      throw error
    }
    const pid = child.pid ?? 0

    const decoder = new StringDecoder('utf8')
    let hear = (_text: string) => {}
    let hearExit = (_code: number) => {}
    let typed = Buffer.alloc(0)
    /** Once it has ended: what came since, but may be a part of `last`. */
    let held: Buffer | null = null
    const last = Buffer.from(`\x1b]${randomUUID()}\x07`)

    stream.on('data', (chunk: Buffer) => {
      if (!held) return hear(decoder.write(chunk))
      const all = Buffer.concat([held, chunk])
      const end = all.indexOf(last)
      const known = end < 0 ? Math.max(0, all.length + 1 - last.length) : end
      if (known) hear(decoder.write(all.subarray(0, known)))
      held = all.subarray(known)
      if (end >= 0) stream.destroy()
    })
    stream.on('error', () => stream.destroy())

    function end(code: number) {
      held = Buffer.alloc(0)
      stream.on('close', () => hearExit(code))
      stream.resume()
      // Were the program's side closed, what is still on its way would be lost. So we write last, and wait for that.
      write(theirs, last, () => {})
      const cancel = clock.after(patienceMs, () => stream.destroy())
      stream.on('close', cancel)
    }
    child.on('exit', (code, signal) => end(code ?? 128 + system.signals[signal!]))
    // Other errors come from signals to a program that is gone already.
    child.on('error', () => child.pid === undefined && end(127))

    /** A program that doesn't read holds up what is typed, and nothing else. */
    function type() {
      while (isOpen && typed.length) {
        try {
          typed = typed.subarray(writeSync(master, typed))
        } catch (error) {
          if ((error as NodeJS.ErrnoException).code !== 'EAGAIN') typed = Buffer.alloc(0)
          else cancelTyping = clock.after(typeAgainMs, type)
          return
        }
      }
    }
    function signal(to: number, name: NodeJS.Signals) {
      try {
        if (pid) process.kill(to, name)
      } catch {
        // It has ended by itself.
      }
    }

    return {
      pid,
      get busyWith() {
        const own = basename(path)
        if (!linux) {
          const name = basename(native.process(master)).replace(/^-/, '')
          return name === own ? null : name
        }
        const other = inFrontOf(pid) ?? jobsOf(pid, pty)[0]
        return other === undefined ? null : read(() => readFileSync(`/proc/${other}/comm`, 'utf8').trim(), own)
      },
      onOutput(how) {
        hear = how
      },
      onExit(how) {
        hearExit = how
      },
      write(text) {
        const waits = typed.length > 0
        typed = Buffer.concat([typed, Buffer.from(text)])
        if (!waits) type()
      },
      resize({ cols, rows }) {
        if (isOpen) native.resize(master, cols, rows)
      },
      pause: () => void (held || stream.pause()),
      resume: () => void stream.resume(),
      hangUp: () => signal(pid, 'SIGHUP'),
      kill() {
        signal(-pid, 'SIGKILL')
        signal(pid, 'SIGKILL')
      },
    }
  }
}

function read<Value>(how: () => Value, otherwise: Value): Value {
  try {
    return how()
  } catch {
    return otherwise
  }
}

/** Another program that the keys of its terminal reach. */
function inFrontOf(pid: number): number | undefined {
  const text = read(() => readFileSync(`/proc/${pid}/stat`, 'utf8'), '')
  // The second field is a name that may hold anything; its last ")" ends it.
  const front = Number(text.slice(text.lastIndexOf(')') + 2).split(' ')[5])
  return front > 0 && front !== pid ? front : undefined
}

/** What a shell runs in the background, or has stopped. The helpers of a prompt have no stream on the terminal. */
function jobsOf(pid: number, pty: string): string[] {
  const children = read(() => readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8'), '')
  const isOn = (child: string) =>
    [0, 1, 2].some((one) => read(() => readlinkSync(`/proc/${child}/fd/${one}`), '') === pty)
  return children.split(' ').filter((child) => child && isOn(child))
}
