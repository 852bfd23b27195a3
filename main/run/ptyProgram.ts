import type { Environment } from './run.ts'

export interface PtySize {
  cols: number
  rows: number
}

export interface PtyStart {
  folder: string
  environment: Environment
  size: PtySize
}

/** A program in a terminal. `kill` reaches all of its process group. */
export interface PtyProgram {
  readonly pid: number
  /** The name of another program in its terminal, in front of the one that was started or behind it. */
  readonly busyWith: string | null
  onOutput(hear: (text: string) => void): void
  onExit(hear: (code: number) => void): void
  write(text: string): void
  resize(size: PtySize): void
  pause(): void
  resume(): void
  /** What a program hears when its terminal is closed. It may tidy up. */
  hangUp(): void
  kill(): void
}

export type StartInPty = (path: string, args: string[], start: PtyStart) => PtyProgram
