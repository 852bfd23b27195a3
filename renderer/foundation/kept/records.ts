/**
 * What people write in this page, in a database of the browser that all windows share. Families of records, each key
 * going on with whose the record is, as JSON:
 *
 *   draft:[person,conversation]          a message that isn't sent
 *   draft:[person,field]                 what is being written elsewhere, such as the message of a commit
 *   draft:[person,conversation]:…        its pictures, and answers and comments that are being written there
 *   queue:[person,conversation]          messages that wait for their turn
 *   file-editor:[person,folder,path]     a file that isn't saved
 *   voice:[person,folder,composer]:…     what was said in a call
 *   voice-task:[person,conversation]     what was handed over in a call, and what is known of it
 *   prompt-stash:person:folder:…         a draft that was set aside
 *   words-go:[person]                    they have signed out, and none of this shall wait for them
 *   soul:[person]:…                      the soul, as it is being written; null where it is this computer's
 *   crew-form:id:…                       a specialist, as it is being written; `new` for one that isn't there yet
 *   crew-change:id                       what is changed of a specialist, until Engine and account know it
 *   crew-agent:id                        which agent is its other self in somebody's account
 *
 * Beside them, `recent-prompts:person:folder` holds what the arrow keys of the composer bring back. Marks of what must
 * happen only once lie here too (`foundation/workspace/marks/`): what a killed browser loses can't guard anything.
 */
import { systemClock } from '#core/clock.ts'
import { createDatabase } from './database.ts'
import { createRecords } from './createRecords.ts'

const database = createDatabase('ridavuz-composer')

export const { readRecord, readRecordsWithPrefix, writeRecord, changeRecords, moveRecordsWithPrefix } = database
export const onRecordsChanged = database.onChanged

/** Comes about when what was kept is gone. One window hears of it. */
export const recordsLost = new Promise<void>((done) => database.onLost(done))

const records = createRecords({ database, clock: systemClock })

export const { durableStatus, keep, moveBinding, flushRecord, flushRecords, changeTogether, deleteRecords } = records
export const { restRecord, hasPendingRecords } = records

// The page may be gone a moment later, or another window be the next to write.
for (const moment of ['pagehide', 'blur', 'offline']) addEventListener(moment, () => void flushRecords())
document.addEventListener('visibilitychange', () => {
  if (document.visibilityState === 'hidden') void flushRecords()
})
addEventListener('beforeunload', (event) => {
  if (!hasPendingRecords()) return
  event.preventDefault()
  void flushRecords()
})

/** How the keys of a person's records begin. Null stands for nobody signed in. */
export const recordsOf = (
  person: string | null,
  family: 'draft' | 'queue' | 'file-editor' | 'voice' | 'voice-task',
): string => `${family}:${JSON.stringify([person]).slice(0, -1)},`

/** How the keys of the drafts begin that a person has set aside. */
export const stashRecordsOf = (person: string | null): string =>
  `prompt-stash:${encodeURIComponent(person ?? 'local')}:`

/** Deletes what was written and said for a conversation that no longer exists. */
export const forgetConversation = (scope: string): Promise<boolean> =>
  deleteRecords(`draft:${scope}`, `queue:${scope}`, `voice-task:${scope}`)
