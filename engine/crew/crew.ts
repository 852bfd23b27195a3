/**
 * Who the person works with: the Vuzez itself, and specialists that they have made for certain work. Each has a name and
 * words by which it goes, in all folders.
 */
import { createHash } from 'node:crypto'
import type { Clock } from '#core/clock.ts'
import type { VuzezProfile } from '#core/engine/ossels.ts'
import type { ThreadSummary } from '#engine/records.ts'
import type { Sql } from '#engine/store/sql.ts'
import type { Store } from '#engine/store/store.ts'
import type { Writing } from '#engine/store/writer.ts'
import { changeThread } from '#engine/threads/changeThread.ts'
import { newThread } from '#engine/threads/newThread.ts'
import { loadThread, saveThread } from '#engine/threads/threads.ts'
import { changesOf, type SetUpNeeds, setUpFor, usualSetUp } from './setUp.ts'
import { createSouls } from './souls.ts'
import {
  type Changes,
  homeIn,
  homesOf,
  loadSpecialist,
  longestInstructions,
  saveSpecialist,
  setHome,
  type Specialist,
} from './specialists.ts'
import { wordsFor } from './words.ts'

export interface CrewNeeds extends SetUpNeeds {
  store: Store
  clock: Clock
  /** Has a folder for each of them, with its soul. */
  souls: string
  /** The folder of this Engine. */
  workspace: string
}

type Told = Pick<ThreadSummary, 'vuzez_id' | 'system_prompt' | 'origin'>

export type Crew = ReturnType<typeof createCrew>

export function createCrew(needs: CrewNeeds) {
  const { store, clock, settings, workspace } = needs
  const souls = createSouls(needs.souls)
  const now = () => new Date(clock.now()).toISOString()
  const nameOfMain = () => settings.value('vuzez_name') || 'Vuzez'
  const soulOf = (id: string) => souls.read(id).text
  const setUp = (one: Specialist, soul = soulOf(one.id)) => setUpFor(one, soul, needs)

  /** What its file will hold; null where that says so already. */
  function rewrite(id: string, { soul }: Changes) {
    const { text, writable } = souls.read(id)
    // Pages have it without the spaces around it, and without what is too long for them. That stays.
    const isOther = soul !== undefined && (soul ?? '').trim() !== text.slice(0, longestInstructions).trim()
    return isOther ? { text: `${soul ?? ''}${text.slice(longestInstructions)}`, writable } : null
  }

  function profileOf(sql: Sql, one: Specialist) {
    const { text, path, revision } = souls.read(one.id)
    return {
      ...one,
      soul: text.slice(0, longestInstructions),
      soul_path: path,
      folder_path: souls.folderOf(one.id),
      revision: createHash('sha256')
        .update(JSON.stringify([one, revision]))
        .digest('hex'),
      home_thread_id: homeIn(sql, workspace, one.id),
      fleet_role: one.name.replace(/[^\w.-]+/g, '-').replace(/^-+|-+$/g, '') || one.id,
      fleet_member_selector: `vuzez:${one.id}`,
      // Nothing keeps such a program to its part.
      ...(one.external_agent_id !== null && { fleet_unavailable_reason: 'Works through an agent program' }),
    } satisfies VuzezProfile
  }

  return {
    souls,
    profileOf,

    /** What the agent of a conversation is told of itself. */
    instructionsFor({ vuzez_id: id, system_prompt: own, origin }: Told): string {
      const one = id === undefined ? null : store.read((sql) => loadSpecialist(sql, id))
      if (!one) return wordsFor({ name: nameOfMain(), soul: soulOf('default'), own })
      // Where a person has begun it, that is its soul as it was then.
      return wordsFor({ ...one, soul: soulOf(one.id), own: origin?.kind === 'agent' ? own : undefined })
    },

    /** Its words shall be others, and their file can't be written without losing some. */
    isClosed: (id: string, changes: Changes): boolean => rewrite(id, changes)?.writable === false,

    /** Its homes in all folders go with it. */
    save(sql: Writing, before: Specialist | null, one: Specialist, changed: Changes) {
      const { home_thread_id } = changed
      const known = soulOf(one.id)
      const words = rewrite(one.id, changed)?.text ?? known
      saveSpecialist(sql, one)
      if (home_thread_id !== undefined) setHome(sql, workspace, one.id, home_thread_id)
      const changes = before && changesOf(setUp(before, known), setUp(one, words))
      for (const id of changes && Object.keys(changes).length ? homesOf(sql, one.id) : []) {
        const home = loadThread(sql, id)
        if (home) changeThread(sql, home, changes!, now())
      }
      // Last: if it can't be written, nothing of all this holds.
      if (words !== known) souls.write(one.id, words)
      return profileOf(sql, one)
    },

    /** A new home in place of the old one, which stays as a conversation like any other. Null: for the Vuzez itself. */
    recycle(sql: Writing, one: Specialist | null, id: string, folder: string) {
      const given = one ? setUp(one) : { ...usualSetUp(needs), title: nameOfMain() }
      saveThread(sql, newThread({ ...given, id, workspace: folder }, now()))
      if (one) setHome(sql, workspace, one.id, id)
    },
  }
}
