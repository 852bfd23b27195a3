/**
 * Which hooks of folders the person knows. Whatever writes into a folder can write itself a hook, and so a command that
 * nobody was asked for: one that the person hasn't written in here, or let run, waits for them.
 */
import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { writeWhole } from '#engine/store/whole.ts'
import { projectOf } from '#engine/workspace/repository.ts'
import type { Hook } from './readHooks.ts'

export type Word = 'allowed' | 'refused'

export type KnownHooks = ReturnType<typeof createKnownHooks>

export function createKnownHooks(place: string) {
  /** All that decides what it does. */
  async function fileOf(folder: string, { name: _, ...hook }: Hook): Promise<string> {
    const { event, matcher, condition, command, background, seconds } = hook
    const whole = JSON.stringify([await projectOf(folder), event, matcher, condition, command, background, seconds])
    return join(place, createHash('sha256').update(whole).digest('hex'))
  }

  /** Null: nobody has asked yet. */
  async function word(folder: string, hook: Hook): Promise<Word | null> {
    try {
      return readFileSync(await fileOf(folder, hook), 'utf8').trim() === 'allowed' ? 'allowed' : 'refused'
    } catch {
      return null
    }
  }

  return {
    word,
    keep: async (folder: string, hook: Hook, said: Word) => writeWhole(await fileOf(folder, hook), `${said}\n`),
  }
}
