/** Terminals of a window, the ports that programs listen on, and the agent's own display. */
import { z } from '#core/schema.ts'
import { count, text } from './fields.ts'

/** Lengths of terminal text count UTF-16 units, on both sides. */
export const TERMINAL_LIMITS = {
  /** Terminals of one window. */
  sessions: 8,
  /** Text of one write. */
  input: 65_536,
  cols: 500,
  rows: 300,
  /** The most that one acknowledgement confirms. */
  ack: 16_777_216,
} as const

export const TerminalSize = z.strictObject({
  cols: count(2, TERMINAL_LIMITS.cols),
  rows: count(1, TERMINAL_LIMITS.rows),
})
export type TerminalSize = z.infer<typeof TerminalSize>

export const TerminalInput = z
  .string()
  .min(1)
  .refine((input) => input.length <= TERMINAL_LIMITS.input)

/** A long text in pieces of at most so many units, none of which ends inside a character. */
export function textPieces(text: string, most: number): string[] {
  const pieces: string[] = []
  for (let at = 0; at < text.length; ) {
    let end = Math.min(at + most, text.length)
    if (end < text.length && /[\ud800-\udbff]/.test(text[end - 1]!)) end--
    pieces.push(text.slice(at, end))
    at = end
  }
  return pieces
}

/** Another computer or system to open a terminal on. */
export const TerminalProfile = z.strictObject({ kind: z.enum(['ssh', 'wsl']), name: text(1, 253) })
export type TerminalProfile = z.infer<typeof TerminalProfile>

export type TerminalOpenResult =
  | {
      kind: 'open'
      id: string
      /** Counts the terminals of this window, to name them by. */
      serial: number
      place: string
    }
  | { kind: 'unavailable' | 'target' | 'no_folder' | 'limit' }

export interface TerminalSummary {
  id: string
  serial: number
  /** The folder in which its shell began. */
  place: string
  running: boolean
  profile?: TerminalProfile
}

export interface TerminalAttachment {
  /** The latest output. */
  replay: string
  /** For which it was written. */
  size: TerminalSize
  running: boolean
  profile?: TerminalProfile
  /** Older output was dropped. */
  trimmed: boolean
}

export type TerminalEvent = { id: string; kind: 'data'; data: string } | { id: string; kind: 'exit'; code: number }

export interface PortListener {
  port: number
  pid: number
  /** Of the program; empty when it isn't known. */
  name: string
  /** Who can reach it: everybody, this computer, or one address. */
  reach: 'all' | 'local' | 'address'
  addresses: string[]
  url: string
  /** The folder or worktree that was asked for. */
  place: string
  source: 'terminal' | 'engine' | 'unknown'
  /** Another program may answer at this port as well. */
  ambiguous?: boolean
}

export type PortsAnswer = { kind: 'listening'; listeners: PortListener[] } | { kind: 'unavailable' | 'no_folder' }

/** With 'data' come the bytes, as a value of their own. */
export interface DisplayFrame {
  id: string
  kind: 'data' | 'end'
}
