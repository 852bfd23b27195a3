/** What becomes of the words that aren't sent when somebody signs in, and when they sign out. */
import { asSignedOut, draftCodec, joinSavedDrafts, signedOutPart, untouchedPart } from './draftRecord.ts'
import { adoptDrafts } from './drafts.ts'
import { mergeLists } from './mergeLists.ts'
import { queueCodec, type SavedQueue } from './queues.ts'
import {
  deleteRecords,
  flushRecords,
  moveRecordsWithPrefix,
  readRecord,
  readRecordsWithPrefix,
  recordsOf,
  stashRecordsOf,
  writeRecord,
} from './records.ts'

interface Family<Saved> {
  name: 'draft' | 'queue' | 'file-editor'
  parse(value: unknown): Saved | null | false
  /** Puts two records together as if the person had gone on writing where they once stopped. */
  join(first: Saved, second: Saved): Saved
}

const drafts = { name: 'draft', parse: draftCodec.parse, join: joinSavedDrafts } as const

const queues: Family<SavedQueue> = {
  name: 'queue',
  parse: queueCodec.parse,
  join: (first, second) => ({
    items: [...mergeLists(second.items, first.items, [], (item) => item)],
    returned: [...(first.returned ?? []), ...(second.returned ?? [])],
  }),
}

/** Two versions of a file are nothing to be joined unasked. */
const files: Family<never> = { name: 'file-editor', parse: () => null, join: (_, second) => second }

/** What is being written in a form of many fields, as `draft:[person,…]:form`. */
const isForm = (key: string) => key.startsWith('draft:') && key.endsWith(':form')

/** As it was when somebody signed in; with `untouched`, only if it still is. */
function signedOutForm(form: unknown, untouched: boolean) {
  const { signedOut, ...now } = form as { signedOut?: unknown }
  return untouched && JSON.stringify(now) !== JSON.stringify(signedOut) ? undefined : signedOut
}

/** Gives records to another owner; null is this computer. `change` makes what goes along, or null when nothing does. */
function move<Saved extends { items: readonly { id: string }[] }>(
  { name, parse, join }: Family<Saved>,
  [from, to]: [string | null, string | null],
  change: (saved: Saved) => Saved | null,
  untouched = false,
) {
  const pictures = new Set<string>()
  return moveRecordsWithPrefix(recordsOf(from, name), recordsOf(to, name), (value, key, there) => {
    const [saved, known] = [parse(value), parse(there)]
    // What lies beside a draft comes after it.
    if (!saved) {
      if (there !== undefined) return undefined
      if (isForm(key))
        return from === null ? { ...(value as object), signedOut: value } : signedOutForm(value, untouched)
      return from === null || pictures.has(key) ? value : undefined
    }
    const moved = change(saved)
    for (const { id } of moved?.items ?? []) pictures.add(`${key}:${id}`)
    return moved && known ? join(known, moved) : moved
  })
}

/** Those that were set aside. Each is whole in itself, so nothing has to be joined. */
const moveStash = (from: string | null, to: string | null, change: (draft: StashedRecord) => StashedRecord | null) =>
  moveRecordsWithPrefix(stashRecordsOf(from), stashRecordsOf(to), (draft) => change(draft as StashedRecord))

interface StashedRecord {
  /** Set aside while nobody was signed in. */
  signedOut?: boolean
}

/**
 * Gives somebody who signs in what was written on this computer while nobody was signed in. What can't be joined with
 * something of theirs stays where it is.
 */
export async function adoptRecords(person: string): Promise<boolean> {
  void writeRecord(goesKey(person), null)
  const takeDrafts = () => move(drafts, [null, person], asSignedOut)
  // All in one moment, because somebody may be writing. The database keeps to the order in which it is asked.
  const flushed = flushRecords()
  const moved = takeDrafts()
  adoptDrafts(person)
  await flushed
  const others = await Promise.all([
    takeDrafts(),
    move(queues, [null, person], ({ items, ...queue }) => ({
      ...queue,
      items: items.map((item) => ({ ...item, signedOut: item.text })),
    })),
    move(files, [null, person], (file) => file),
    moveStash(null, person, (draft) => ({ ...draft, signedOut: true })),
  ])
  return (await moved) && others.every(Boolean)
}

/** They have signed out and let their words go. All windows look here. */
const goesKey = (person: string) => `words-go:${JSON.stringify([person])}`

/** Something of theirs waits to be sent. */
export async function hasWordsLeft(person: string): Promise<boolean> {
  await flushRecords()
  const prefixes = [recordsOf(person, 'draft'), recordsOf(person, 'queue'), stashRecordsOf(person)]
  const found = await Promise.all(prefixes.map(readRecordsWithPrefix))
  return found.some((records) => records.length > 0)
}

/** To be said before they sign out. Without it their words wait for them. */
export const letWordsGo = (person: string, go: boolean): Promise<boolean> =>
  writeRecord(goesKey(person), go ? true : null)

/** They have signed out. What was written before they came, and not touched since, is for whoever uses this computer. */
export async function leaveRecords(person: string): Promise<void> {
  if (await readRecord(goesKey(person)).catch(() => null)) return void (await clearRecords(person))
  await flushRecords()
  await Promise.all([
    move(drafts, [person, null], untouchedPart, true),
    move(queues, [person, null], ({ items }) => {
      const isUntouched = items.every(({ text, signedOut }) => text === signedOut)
      return isUntouched ? { items: items.map(({ signedOut: _, ...item }) => item) } : null
    }),
    moveStash(person, null, ({ signedOut, ...draft }) => (signedOut ? draft : null)),
  ])
}

/**
 * Deletes what a person has said and not sent; but what was written before they came is for whoever
 * uses this computer. What they changed in files and didn't save stays: it belongs to this computer as much as to them.
 * Others who signed in meanwhile lose nothing.
 */
export async function clearRecords(person: string): Promise<boolean> {
  dispatchEvent(new Event('ridavuz:clear-records'))
  await flushRecords()
  const left = await Promise.all([
    move(drafts, [person, null], signedOutPart),
    move(queues, [person, null], ({ items }) => {
      const own = items.flatMap(({ signedOut, ...item }) => {
        if (signedOut === undefined) return []
        return [signedOut === item.text ? item : { id: item.id, text: signedOut, images: [] }]
      })
      return own.length > 0 ? { items: own } : null
    }),
    moveStash(person, null, ({ signedOut, ...draft }) => (signedOut ? draft : null)),
  ])
  if (!left.every(Boolean)) return false
  return deleteRecords(...(['draft', 'queue', 'voice', 'voice-task'] as const).map((name) => recordsOf(person, name)))
}
