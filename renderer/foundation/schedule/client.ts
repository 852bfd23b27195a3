/**
 * Asks the Engine to do something with routines, check-ins and tasks. Each answers null once it is done, else why not: an
 * empty text where no reason is fit for the person.
 */
import type {
  Automation,
  AutomationChanges,
  AutomationRun,
  MissedRun,
  NewAutomation,
} from '#core/engine/automations.ts'
import type { LineName } from '#core/engine/table.ts'
import { ask, type EngineHost, look, type More, type Told } from '#renderer/foundation/failure/ask.ts'
import { heldText, isHeldByUpdate } from '#renderer/foundation/failure/failure.ts'
import { humanErrorText } from '#renderer/foundation/failure/reasons.ts'
import { changePrefList, readPrefList } from '#renderer/foundation/kept/prefs.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import type { OperationKey } from '#renderer/foundation/thread/types.ts'
import { bumpRoutinesVersion } from './version.ts'

export type ErrorText = string | null

/**
 * The comparison with this is strict: a text of 199 characters is told, one of 200 becomes ''.
 */
const longestReason = 200

/**
 * Order matters: an answer held by an update gets its own words before its body is read for a
 * reason. Since '' is a failure too, callers must compare the result with null and not test
 * whether it is truthy.
 */
export function engineErrorText({ kind, answer }: Told<unknown>): ErrorText {
  if (kind === 'done') return null
  if (answer && isHeldByUpdate(answer)) return heldText(answer)
  const reason = humanErrorText(answer?.body) ?? ''
  return reason.length < longestReason ? reason : ''
}

/** What went wrong with a run, for its row. Of check-ins and tasks it isn't told that they belong to another folder. */
export function routineErrorText(text: string | null, forRoutine: boolean): string | null {
  // Here an empty text means no error and becomes null, unlike in `ErrorText`, where '' stands for
  // a failure without words.
  if (!text) return null
  // The phrase is looked for anywhere in the text and in any case. Texts without it go through
  // unchanged, however long.
  if (!/outside the selected workspace/i.test(text)) return text
  return forRoutine ? translate('routines.error.other_folder') : null
}

/**
 * The way of those changes that the Engine makes: ask, raise the version so that readers load
 * anew, then turn the outcome into an error text.
 */
async function change<Name extends LineName>(host: EngineHost, name: Name, ...more: More<Name>): Promise<ErrorText> {
  const told = await ask(host, name, ...more)
  // Raised after a refusal too: a refused change can mean that what is on screen is out of date.
  // It has to follow the await, or the lists would be read again before the Engine has answered.
  bumpRoutinesVersion()
  return engineErrorText(told)
}

// Routines ---------------------------------------------------------------------------------------------------------------

export async function listMissedRuns(host: EngineHost, workspace: string | null): Promise<MissedRun[]> {
  // A failed read gives an empty list, so callers can't tell it from nothing being missed.
  const all = (await look(host, 'GET /v1/automations/missed', { expectedWorkspace: workspace })) ?? []
  const dueAt = ({ owed }: MissedRun) => owed?.due_at ?? ''
  // Rows that owe nothing go first, then the earliest due leads: of 2026-03-02 and 2026-03-01 the
  // latter comes first. The dates are compared as text, which needs them all in one ISO form.
  return all.filter(({ owed }) => owed).sort((a, b) => (dueAt(a) < dueAt(b) ? -1 : 1))
}

export const getAutomation = (host: EngineHost, id: string): Promise<Automation | null> =>
  look(host, 'GET /v1/automations/{id}', { params: { id } })

/** The newest first; null when they can't be read. */
export async function listAutomationRuns(
  host: EngineHost,
  id: string,
  { limit = 20, workspace }: { limit?: number; workspace: string | null },
): Promise<AutomationRun[] | null> {
  const asked = { params: { id }, query: { limit }, expectedWorkspace: workspace }
  const runs = await look(host, 'GET /v1/automations/{id}/runs', asked)
  // Runs of another automation are dropped, so fewer than `limit` may remain. Null stays null and
  // isn't turned into an empty list.
  return runs?.filter((run) => run.automation_id === id) ?? null
}

/**
 * Callers can't name the three rights. `createAutomation` sets them to false after spreading the
 * details, so even a stray property would be overwritten.
 */
type WithoutRights = Omit<NewAutomation, 'allow_shell' | 'trust_mode' | 'auto_approve'>

/** Under the same key the same routine is made only once. */
export const createAutomation = (host: EngineHost, details: WithoutRights, operationKey = newOperationKey()) =>
  change(host, 'POST /v1/automations', {
    body: { ...details, allow_shell: false, trust_mode: false, auto_approve: false },
    operationKey,
  })

/** As the person has seen it: the Engine refuses to change another state. */
type Seen = Pick<Automation, 'id' | 'revision'>

/**
 * With id 'a' and revision 3 this leads to /v1/automations/a?expected_revision=3.
 */
const asSeen = ({ id, revision }: Seen) => ({ params: { id }, query: { expected_revision: revision } })

/**
 * A caller that repeats an attempt can hand in the key of the first one; left out, each call makes
 * a new key.
 */
export const updateAutomation = (
  host: EngineHost,
  seen: Seen,
  body: AutomationChanges,
  operationKey: OperationKey = newOperationKey(),
) => change(host, 'PATCH /v1/automations/{id}', { ...asSeen(seen), body, operationKey })

export const pauseAutomation = (host: EngineHost, seen: Seen) =>
  change(host, 'POST /v1/automations/{id}/pause', { ...asSeen(seen), operationKey: newOperationKey() })

export const resumeAutomation = (host: EngineHost, seen: Seen) =>
  change(host, 'POST /v1/automations/{id}/resume', { ...asSeen(seen), operationKey: newOperationKey() })

/**
 * No revision goes along, so unlike pausing and resuming this doesn't depend on the state that the
 * person has seen.
 */
export const runAutomationNow = (host: EngineHost, id: string) =>
  change(host, 'POST /v1/automations/{id}/run', { params: { id }, operationKey: newOperationKey() })

/**
 * The choice becomes the last part of the path, so its two words must match the names of the
 * Engine's lines.
 */
export const settleMissedRun = (host: EngineHost, id: string, choice: 'run' | 'skip') =>
  change(host, `POST /v1/automations/{id}/missed/${choice}`, { params: { id }, operationKey: newOperationKey() })

export const deleteAutomation = (host: EngineHost, id: string) =>
  change(host, 'DELETE /v1/automations/{id}', { params: { id } })

// Check-ins and tasks ----------------------------------------------------------------------------------------------------

interface CheckIn {
  message: string
  at: Date
  threadId: string
}

/**
 * The moment is sent in UTC. An invalid date makes `toISOString` throw at once, before there is a
 * promise to catch it on.
 */
export const createCheckIn = (host: EngineHost, { message, at, threadId }: CheckIn, operationKey = newOperationKey()) =>
  change(host, 'POST /v1/triggers', {
    body: { message, fire_at: at.toISOString(), thread_id: threadId },
    operationKey,
  })

export const cancelCheckIn = (host: EngineHost, id: string) =>
  change(host, 'DELETE /v1/triggers/{id}', { params: { id } })

export const cancelTask = (host: EngineHost, id: string) =>
  change(host, 'POST /v1/tasks/{id}/cancel', { params: { id }, operationKey: newOperationKey() })

/** Only here: the Engine keeps it. */
export function markTaskDone(id: string, done: boolean): void {
  // New ids go to the front, so that the end of the list holds the oldest. An id that is already
  // there keeps its place, and the same array is handed back.
  changePrefList('tasks.done', (ids) => {
    if (!done) return ids.filter((other) => other !== id)
    return ids.includes(id) ? ids : [id, ...ids]
  })
  // No request is made here, so `change` doesn't raise the version; without this line the task
  // would stay in the lists until something else did.
  bumpRoutinesVersion()
}

export const readDoneTasks = (): ReadonlySet<string> => new Set(readPrefList('tasks.done'))
