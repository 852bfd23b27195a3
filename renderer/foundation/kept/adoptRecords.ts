import type { Codec } from './createRecords.ts'
import { draftCodec } from './draftRecord.ts'
import { queueCodec } from './queues.ts'
import { flushRecords, moveRecordsWithPrefix, recordsOf } from './records.ts'

type Join = (theirs: unknown, written: unknown) => unknown

/** Puts two records together as if the person had gone on writing where they once stopped. */
function joinWith<State extends object, Saved>(codec: Codec<State, Saved>, empty: State): Join {
  return (theirs, written) => {
    const first = codec.parse(theirs)
    const second = codec.parse(written)
    if (!first || !second) return second ? written : undefined
    const state = { ...empty, ...codec.restore(empty, second, null) }
    return codec.encode({ ...state, ...codec.restore(state, first, null) })
  }
}

const joins = {
  draft: joinWith(draftCodec, { text: '', items: [], uploaded: {}, operationKey: null }),
  queue: joinWith(queueCodec, { items: [], paused: false }),
  // Two versions of a file are nothing to be joined unasked.
  'file-editor': () => undefined,
} satisfies Record<string, Join>

/**
 * Gives somebody who signs in what was written on this computer while nobody was signed in. What can't be joined with
 * something of theirs stays where it is.
 */
export async function adoptRecords(person: string): Promise<boolean> {
  await flushRecords()
  const moves = (Object.keys(joins) as (keyof typeof joins)[]).map((family) =>
    moveRecordsWithPrefix(recordsOf(null, family), recordsOf(person, family), (written, _key, theirs) =>
      theirs === undefined ? written : joins[family](theirs, written),
    ),
  )
  return (await Promise.all(moves)).every(Boolean)
}
