/** How the person has set the list up. A window reads it when it opens, and doesn't follow the others. */
import { useMemo, useState } from 'react'
import type { PrefKey } from '#renderer/foundation/kept/keys.ts'
import { changePref, readPref } from '#renderer/foundation/kept/prefs.ts'
import { normalizeSessionGrouping, type SessionGrouping } from '#renderer/foundation/state/list/groups.ts'
import { normalizeSessionSort, parseCustomOrder, type SessionSort } from '#renderer/foundation/state/list/order.ts'
import { parseSessionsView, type SessionsView } from '#renderer/foundation/state/list/view.ts'
import { isRecord, parseJson } from '#core/records/open.ts'

/** A change is made to what is kept at that moment, so that it never undoes that of another window. */
function useChoice<Value>(key: PrefKey, parse: (text: string | null) => Value) {
  // Null until this window makes a change. The key is kept with the text because the same hook can
  // be given another key later, as when the person changes.
  const [changed, setChanged] = useState<{ key: PrefKey; text: string | null } | null>(null)
  // Text of another key is ignored: after a change under "sessions.order:local", a switch to
  // "sessions.order:mara" reads that key afresh. The parser must be the same function at each
  // render, or the value would be computed, and get a new identity, every time.
  const value = useMemo(() => parse(changed?.key === key ? changed.text : readPref(key)), [key, parse, changed])

  function change(next: (kept: Value) => Value) {
    const text = changePref(key, (old) => {
      const value = next(parse(old))
      // A string is kept as it is and anything else as JSON, so each parser has to understand the
      // form that its own value takes here.
      return typeof value === 'string' ? value : JSON.stringify(value)
    })
    setChanged({ key, text })
  }
  return [value, change] as const
}

/**
 * True is shut and false is open by choice; a missing key means that nobody has decided.
 */
export type ShutSections = Readonly<Record<string, boolean>>

/**
 * Kept flags win over the two defaults, and entries that aren't true or false are dropped:
 * {"groups":true,"x":1} gives terminal and groups both shut, and no x.
 */
function parseShut(text: string | null): ShutSections {
  const stored = parseJson(text)
  const flags = Object.entries(isRecord(stored) ? stored : {}).filter(([, shut]) => typeof shut === 'boolean')
  return { terminal: true, groups: false, ...Object.fromEntries(flags) }
}

/** Sections that nobody has toggled decide for themselves: `isShut` is what one shows now. */
export function useShutSections() {
  const [shut, change] = useChoice('sessions.shut', parseShut)
  // A section may be shut by default without having a key here. The caller then has to pass true,
  // or the missing key would count as open and the first click would store "shut" again.
  const toggle = (key: string, isShut = shut[key] ?? false) => change((kept) => ({ ...kept, [key]: !isShut }))
  return [shut, toggle] as const
}

const parseView = (text: string | null) => parseSessionsView(text, readPref('sessions.source'))

export type ListPreferences = ReturnType<typeof useListPreferences>

/**
 * The key "sessions.order" holds the way of sorting, and the same key with a person after it holds
 * that person's own sequence of ids. Without a person it is kept under "local".
 */
export function useListPreferences(person: string | null) {
  const [grouping, changeGrouping] = useChoice('sessions.grouping', normalizeSessionGrouping)
  const [sort, changeSort] = useChoice('sessions.order', normalizeSessionSort)
  const [view, changeView] = useChoice('sessions.view', parseView)
  const [customOrder, changeCustomOrder] = useChoice(`sessions.order:${person ?? 'local'}`, parseCustomOrder)
  return {
    grouping,
    sort,
    view,
    customOrder,
    changeCustomOrder,
    setGrouping: (chosen: SessionGrouping) => changeGrouping(() => chosen),
    setSort: (chosen: SessionSort) => changeSort(() => chosen),
    setAutoPin: (autoPin: boolean) => changeView((kept) => ({ ...kept, autoPin })),
    // Only the fields in the patch change; the rest comes from what is kept at that moment,
    // including changes by another window.
    setFilter: (patch: Partial<SessionsView['filter']>) =>
      changeView((kept) => ({ ...kept, filter: { ...kept.filter, ...patch } })),
    setDisplay: (patch: Partial<SessionsView['display']>) =>
      changeView((kept) => ({ ...kept, display: { ...kept.display, ...patch } })),
  }
}
