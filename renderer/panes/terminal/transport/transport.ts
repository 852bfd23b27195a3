/** What a screen drives: a shell of the person's or one of the agent's, each reached in its own way. */
import type { TerminalSize } from '#core/records/terminals.ts'
import type { Off } from '#core/signal.ts'

export interface TerminalTransport {
  input(text: string): void
  resize(size: TerminalSize): void
  /** What it has shown isn't shown again. */
  clear?(): void
  /** Ends the shell. False when that can't be said. */
  end(): Promise<boolean>
  open(sink: TerminalSink, size: TerminalSize): Off
}

export interface TerminalSink {
  /** `shown` is called once the emulator has taken it in. */
  write(output: string | Uint8Array, shown?: () => void): void
  /** All from the beginning. It was written for another size; once it is `shown`, the emulator takes its own again. */
  replay(output: string | Uint8Array, size: TerminalSize, shown: () => void): void
  /** The shell has ended. Null: there is nothing more to say than that. */
  gone(text: string | null): void
  /** Older output was dropped. */
  trimmed(): void
}

/** So much is written at once. */
export const INPUT_PIECE = 16_384
