import { draftCodec, joinSavedDrafts } from './draftRecord.ts'
import { adoptDrafts } from './drafts.ts'
import { mergeLists } from './mergeLists.ts'
import { queueCodec } from './queues.ts'
import { flushRecords, moveRecordsWithPrefix, recordsOf } from './records.ts'

type Join = (theirs: unknown, written: unknown) => unknown

/** Puts two records together as if the person had gone on writing where they once stopped. */
function joinWith<Saved>(
  parse: (value: unknown) => Saved | null | false,
  join: (first: Saved, second: Saved) => Saved,
): Join {
  return (theirs, written) => {
    const first = parse(theirs)
    const second = parse(written)
    if (!first || !second) return second ? written : undefined
    return join(first, second)
  }
}

const joins = {
  draft: joinWith(draftCodec.parse, joinSavedDrafts),
  queue: joinWith(queueCodec.parse, (first, second) => ({
    items: [...mergeLists(second.items, first.items, [], (item) => item)],
    returned: [...(first.returned ?? []), ...(second.returned ?? [])],
  })),
  // Two versions of a file are nothing to be joined unasked.
  'file-editor': () => undefined,
} satisfies Record<string, Join>

const families = Object.keys(joins) as (keyof typeof joins)[]

const move = (person: string, family: keyof typeof joins) =>
  moveRecordsWithPrefix(recordsOf(null, family), recordsOf(person, family), (written, _key, theirs) =>
    theirs === undefined ? written : joins[family](theirs, written),
  )

/**
 * Gives somebody who signs in what was written on this computer while nobody was signed in. What can't be joined with
 * something of theirs stays where it is.
 */
export async function adoptRecords(person: string): Promise<boolean> {
  // All in one moment, because somebody may be writing. The database keeps to the order in which it is asked.
  const flushed = flushRecords()
  const moved = move(person, 'draft')
  adoptDrafts(person)
  await flushed
  const others = await Promise.all(families.map((family) => move(person, family)))
  return (await moved) && others.every(Boolean)
}
