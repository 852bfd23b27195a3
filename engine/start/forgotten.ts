import { readFileSync } from 'node:fs'
import { type Clock, onTheBeat } from '#core/clock.ts'

const askEvery = 10_000

/**
 * A host notes each Engine right after starting it, so that its next run finds it. Killed before that, or without room on
 * the disk for the note, it leaves one that would run for ever.
 */
export function isForgotten(notedBy = '', token: string): boolean {
  const [, host, record] = /^(\d+) (.+)$/s.exec(notedBy) ?? []
  return !!host && !!record && !isThere(Number(host)) && !mayName(record, token)
}

function isThere(pid: number) {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}

/** Only a record that is missing or names another Engine counts: a read that fails says nothing. */
function mayName(record: string, token: string) {
  try {
    return readFileSync(record, 'utf8').includes(token)
  } catch (error) {
    return !['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '')
  }
}

export interface ForgottenNeeds {
  clock: Clock
  isForgotten(): boolean
  /** It does nothing, and nobody is connected. */
  isIdle(): Promise<boolean>
  end(): void
}

/** An Engine works on without its host. It ends when it is through and nobody could find it. */
export function endWhenForgotten({ clock, isForgotten, isIdle, end }: ForgottenNeeds) {
  clock.after(onTheBeat(clock, askEvery), async function ask() {
    if ((await isIdle()) && isForgotten()) end()
    else clock.after(onTheBeat(clock, askEvery), ask)
  })
}
