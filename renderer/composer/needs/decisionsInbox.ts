/**
 * What the person has put off, put away or taken care of, for a conversation or for all: ids of needs and decisions. Each
 * window has its own, until it is closed.
 */
import { useStore } from 'zustand'
import { createStore, type StoreApi } from 'zustand/vanilla'
import { readPref, writePref } from '#renderer/foundation/kept/prefs.ts'
import { parseJson, record, read, words } from '#core/records/open.ts'
import { z } from '#core/schema.ts'

/** The scope that counts in every conversation. */
export const EVERYWHERE = 'global'

/**
 * Limits each kind of ids in what is written, not in what the running window holds.
 */
const mostKept = 200

export interface DecisionsInbox {
  snoozed: ReadonlySet<string>
  dismissed: ReadonlySet<string>
  addressed: ReadonlySet<string>
}

const Kept = record(() => ({ snoozed: z.array(words), dismissed: z.array(words), addressed: z.array(words) }))

/**
 * One store for each scope, made on first use and then kept, so that all who read or write a scope
 * share it.
 */
const stores = new Map<string, StoreApi<DecisionsInbox>>()

function storeOf(scope: string): StoreApi<DecisionsInbox> {
  const known = stores.get(scope)
  if (known) return known
  // Read only when the scope is first used. If nothing usable comes back, all three kinds start
  // empty.
  const earlier = read(Kept, parseJson(readPref(`needs_you.v1.${scope}`)))
  const { snoozed, dismissed, addressed } = earlier ?? { snoozed: [], dismissed: [], addressed: [] }
  const store = createStore<DecisionsInbox>(() => ({
    snoozed: new Set(snoozed),
    dismissed: new Set(dismissed),
    addressed: new Set(addressed),
  }))
  // Subscribed after the store is filled, so that merely reading a scope writes nothing.
  store.subscribe((now) => {
    // A Set keeps the order of insertion, so the cut drops the oldest: of 201 ids the first isn't
    // written, though it still counts in this window.
    const kept = Object.entries(now).map(([kind, ids]) => [kind, [...ids].slice(-mostKept)])
    writePref(`needs_you.v1.${scope}`, JSON.stringify(Object.fromEntries(kept)))
  })
  stores.set(scope, store)
  return store
}

/**
 * Makes a new Set so that the former state stays untouched. An id that is already in keeps its old
 * place.
 */
const withId = (ids: ReadonlySet<string>, id: string) => new Set([...ids, id])

export const snoozeDecision = (scope: string, id: string): void =>
  storeOf(scope).setState(({ snoozed }) => ({ snoozed: withId(snoozed, id) }))

export const dismissDecision = (scope: string, id: string): void =>
  storeOf(scope).setState(({ dismissed }) => ({ dismissed: withId(dismissed, id) }))

/**
 * Also takes the id out of the snoozed ones in the same update, but only in the scope given.
 */
export const markDecisionAddressed = (scope: string, id: string): void =>
  storeOf(scope).setState(({ addressed, snoozed }) => ({
    addressed: withId(addressed, id),
    snoozed: new Set([...snoozed].filter((other) => other !== id)),
  }))

export const useDecisionsInbox = (scope: string): DecisionsInbox => useStore(storeOf(scope))

export const useAddressed = (scope: string): ReadonlySet<string> => useDecisionsInbox(scope).addressed
