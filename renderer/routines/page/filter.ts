/** Which rows the page shows: those of its folder, and of them those that hold all the words that are sought. */
import type { EngineTask, Trigger } from '#core/engine/automations.ts'
import { samePath } from '#renderer/foundation/page/paths.ts'
import type { Routine, RoutinesSnapshot } from '#renderer/foundation/schedule/snapshot.ts'

interface Lists {
  routines: readonly Routine[]
  checkIns: readonly Trigger[]
  tasks: readonly EngineTask[]
}

/** What has no folder belongs to all. */
const isIn = (folder: string | null, of: string | null | undefined) => !folder || !of || samePath(folder, of)

/**
 * Of a routine's `cwds` only the first counts: one with a second folder that matches is still left
 * out. A null folder lets every row through.
 */
export const ofFolder = ({ routines, checkIns, tasks }: RoutinesSnapshot, folder: string | null): Lists => ({
  routines: routines.filter(({ cwds }) => isIn(folder, cwds[0])),
  checkIns: checkIns.filter(({ workspace }) => isIn(folder, workspace)),
  tasks: tasks.filter(({ workspace }) => isIn(folder, workspace)),
})

/**
 * Words may come in any order, from different fields, and match inside longer ones: "fail back"
 * finds a routine named "Backup" whose status is "failed". A blank query leaves no words, and
 * `every` over none is true, so all rows stay.
 */
export function filterRoutines(lists: Lists, query: string): Lists {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean)
  const fits = (...fields: (string | null | undefined)[]) => {
    // The space between fields keeps a word from matching across the end of one and the start of
    // the next.
    const text = fields.filter(Boolean).join(' ').toLowerCase()
    return words.every((word) => text.includes(word))
  }
  return {
    routines: lists.routines.filter((one) => fits(one.name, one.rrule, one.prompt, one.status, one.run?.error)),
    checkIns: lists.checkIns.filter((one) => fits(one.message, one.status, one.error)),
    tasks: lists.tasks.filter((one) => fits(one.name, one.prompt_summary, one.status, one.error)),
  }
}

export const countOf = ({ routines, checkIns, tasks }: Lists): number =>
  routines.length + checkIns.length + tasks.length
