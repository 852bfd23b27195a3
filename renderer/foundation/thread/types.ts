/**
 * The one model that a page has of a conversation, and everything that the thread domain shares.
 *
 * A `ThreadState` is a value. Nothing in it is ever changed in place: a change makes a new state that shares all that
 * stayed, and where nothing changed the very same object comes back. Stores, views and rows rest on that: compare with
 * `===`, memoise by object, never copy what you only read.
 *
 *   state     stateTypes.ts. Made only by `reduceThreadAction` (store.ts); read it through `ThreadStore`.
 *   entries   entryTypes.ts: the transcript in order. `entries.all` is an array, `entries.get(id)` finds one of it.
 *   maps      keep the order in which things came. Waiting approvals, open questions: walk them in order.
 *   commands  commandTypes.ts: what `ThreadCommands` offers, and how each ends.
 *   views     viewTypes.ts: what screens draw.
 *
 * Times are the texts of the Engine or the platform, or null. What the Engine sent whole (items, dispatches, grants)
 * stays as it was read; those records are in #renderer/foundation/wire/.
 */
export type * from './commandTypes.ts'
export type * from './entryTypes.ts'
export type * from './stateTypes.ts'
export type * from './viewTypes.ts'
