/**
 * Terminals for programs: each sees one of its own, on which somebody can look and type. So Ctrl+C reaches the program
 * in front, and what asks for a password finds where to ask.
 */
import type { StdioOptions } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { closeSync, constants, openSync, readdirSync, readlinkSync, write, writeSync } from 'node:fs'
import { createRequire } from 'node:module'
import { ReadStream } from 'node:tty'
import type { Clock } from '#core/clock.ts'

export interface Size {
  columns: number
  rows: number
}

export interface Screen {
  /** The program's side, for its streams. */
  readonly theirs: number
  /** A line of shell that makes it the terminal of whatever the shell starts. Only the first of a session can. */
  readonly take: string
  /** Completes once it has ended and all that was written is heard. */
  read(hear: (chunk: Buffer) => void): Promise<void>
  type(text: string | Uint8Array): void
  resize(size: Size): void
  /** Its program has ended, or never began. */
  end(): void
}

interface Native {
  open(columns: number, rows: number): { master: number; slave: number; pty: string }
  resize(master: number, columns: number, rows: number): void
}

let native: Native | null | undefined

/** It has a part for each system, and is only loaded once somebody needs it. */
function load(): Native | null {
  try {
    native ??= createRequire(import.meta.url)('@lydell/node-pty/requireBinary.js').requireBinary('pty.node') as Native
  } catch {
    native = null
  }
  return native
}

const linux = process.platform === 'linux'
const ours = new Set<number>()
/** For what is still to be read. Who has stopped the terminal with Ctrl+S doesn't see it. */
const patience = 1000
/** What is typed while the program doesn't read. More of it is lost, as on any terminal. */
const mostTyped = 64 * 1024

/** Windows has them in another form. */
export const hasScreens = () => process.platform !== 'win32' && load() !== null

/** Null where the computer has run out of them. */
export function openScreen({ columns, rows }: Size, clock: Clock): Screen | null {
  const system = load()
  if (!system) return null
  let opened: ReturnType<Native['open']>
  let theirs: number
  try {
    opened = system.open(columns, rows)
    // Opened anew, because that one doesn't wait, and no program expects that of its terminal.
    closeSync(opened.slave)
    theirs = openSync(opened.pty, constants.O_RDWR | constants.O_NOCTTY)
  } catch {
    return null
  }
  const { master, pty } = opened
  ours.add(master)
  const stream = new ReadStream(master)
  let isOpen = true
  let typed = Buffer.alloc(0)
  let cancelTyping = () => {}
  let hear = (_chunk: Buffer) => {}
  /** What came after the end, but may be a part of `last`. */
  let held: Buffer | null = null
  const last = Buffer.from(`\x1b]${randomUUID()}\x07`)
  const over = new Promise<void>((done) => {
    stream.on('error', () => stream.destroy())
    stream.on('close', () => {
      isOpen = false
      ours.delete(master)
      closeSync(theirs)
      cancelTyping()
      done()
    })
  })
  stream.on('data', (chunk: Buffer) => {
    if (!held) return hear(chunk)
    const all = Buffer.concat([held, chunk])
    const end = all.indexOf(last)
    const known = end < 0 ? Math.max(0, all.length + 1 - last.length) : end
    if (known) hear(all.subarray(0, known))
    held = all.subarray(known)
    if (end >= 0) stream.destroy()
  })

  function pass() {
    while (isOpen && typed.length) {
      try {
        typed = typed.subarray(writeSync(master, typed))
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'EAGAIN') typed = Buffer.alloc(0)
        else cancelTyping = clock.after(20, pass)
        return
      }
    }
  }

  return {
    theirs,
    take: `: <>${linux ? '/proc/self/fd/1' : pty}; `,
    read(how) {
      hear = how
      return over
    },
    type(text) {
      const waits = typed.length > 0
      typed = Buffer.concat([typed, Buffer.from(text)]).subarray(0, mostTyped)
      if (!waits) pass()
    },
    resize(size) {
      if (isOpen) system.resize(master, size.columns, size.rows)
    },
    end() {
      if (held || !isOpen) return
      held = Buffer.alloc(0)
      // Were the program's side closed, what is still on its way would be lost. So we write last, and wait for that.
      write(theirs, last, () => {})
      const cancel = clock.after(patience, () => setImmediate(() => stream.destroy()))
      void over.then(cancel)
    },
  }
}

let handedDown: number[] | undefined
let nothing: number | undefined

/**
 * A program gets whatever this process has open of terminals, and could type into them. So at each of their numbers it
 * finds nothing instead. The host's are among them: it has started this process.
 */
export function withoutScreens(streams: Exclude<StdioOptions, string>): StdioOptions {
  handedDown ??= terminalsOpenNow()
  const all = [...streams]
  for (const one of [...handedDown, ...ours]) {
    if (one < streams.length) continue
    while (all.length < one) all.push('ignore')
    nothing ??= openSync('/dev/null', 'r+')
    all[one] = nothing
  }
  return all
}

function terminalsOpenNow(): number[] {
  try {
    return readdirSync('/proc/self/fd')
      .map(Number)
      .filter((one) => one > 2 && !ours.has(one) && leadsToTerminal(one))
  } catch {
    return []
  }
}

function leadsToTerminal(one: number) {
  try {
    return /\/ptmx$|^\/dev\/pts\//.test(readlinkSync(`/proc/self/fd/${one}`))
  } catch {
    return false
  }
}
