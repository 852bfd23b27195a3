/**
 * The name and the colour that the person has given their Vuzez. An Engine that has settings for them keeps them, for all
 * who use it. Until there is one they are this computer's, and go to the first that has none of its own.
 */
import { useSyncExternalStore } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { createSignal } from '#core/signal.ts'
import { type ConfigWriteResult, setConfigIfUnset, setConfigValue } from '#renderer/foundation/engine/config.ts'
import { announceConfigChanged } from '#renderer/foundation/engine/configChanged.ts'
import { look } from '#renderer/foundation/failure/ask.ts'
import { followPref, readPref, writePref } from '#renderer/foundation/kept/prefs.ts'
import { isCustomVuzezColor, VUZEZ_CHARACTER_COLORS } from '#renderer/vuzez/look/colour.ts'
import { setCurrentVuzezColor } from '#renderer/vuzez/look/currentColour.ts'

type Host = Pick<HostApi, 'request'>
type Text = string | null

const unseen = /[\p{Cc}\u200b-\u200f\u202a-\u202e\u2060-\u2069\ufeff]/gu
const longest = 32

/** On one line, and no longer than a row has room for. Null: nothing is left of it. */
export function cleanVuzezName(text: Text | undefined): Text {
  const words = (text ?? '').replace(unseen, '').split(/\s+/).filter(Boolean)
  return [...words.join(' ')].slice(0, longest).join('').trim() || null
}

/** A colour of the person's own needs an Engine that keeps it. */
function cleanColor(text: Text | undefined, allowsCustom: boolean): Text {
  const color = (text ?? '').trim().toLowerCase()
  const isKnown = VUZEZ_CHARACTER_COLORS.some(({ id }) => id === color) || (allowsCustom && isCustomVuzezColor(color))
  return isKnown ? color : null
}

const prefs = { name: 'vuzez.name', color: 'vuzez.color' } as const
const settings = { name: 'vuzez_name', color: 'vuzez_color' } as const

type Field = keyof typeof prefs
type Look = Record<Field, Text>

const clean = (field: Field, text: Text | undefined, allowsCustom: boolean) =>
  field === 'name' ? cleanVuzezName(text) : cleanColor(text, allowsCustom)

export function createVuzezSettings() {
  const changed = createSignal()
  let now: Look = { name: null, color: null }
  /** The Engine that keeps them. */
  let bound: Host | null = null
  let isShared = false
  let last: Promise<unknown> = Promise.resolve()

  /** One after the other: two quick changes arrive in their order. */
  function inTurn<Answer>(run: () => Promise<Answer>): Promise<Answer> {
    const answer = last.then(run, run)
    last = answer
    return answer
  }

  function apply(next: Look) {
    const shared = bound !== null && readPref(prefs.name) === null
    const isNew = next.name !== now.name || next.color !== now.color || shared !== isShared
    now = next
    isShared = shared
    setCurrentVuzezColor(next.color)
    if (isNew) changed.tell()
  }

  function loadLocal() {
    if (bound) return
    apply({
      name: clean('name', readPref(prefs.name), false),
      color: clean('color', readPref(prefs.color), false),
    })
  }

  /** Another window has chosen something. One whose Engine has taken it over takes it away from here, and it still holds. */
  function follow(field: Field) {
    const text = readPref(prefs[field])
    if (!bound && text !== null) apply({ ...now, [field]: clean(field, text, false) })
  }

  async function readEngine(host: Host) {
    const schema = await look(host, 'GET /v1/settings/schema')
    if (!schema) return loadLocal()
    const rowOf = (field: Field) => schema.settings.find(({ key }) => key === settings[field])
    const [name, color] = [rowOf('name'), rowOf('color')]
    bound = name && color ? host : null
    if (!name || !color) return loadLocal()
    apply({
      name: await settle(host, 'name', name.value),
      color: await settle(host, 'color', color.value),
    })
  }

  /** What was chosen here before there was this Engine becomes its own, unless it has something else. */
  async function settle(host: Host, field: Field, value: Text | undefined): Promise<Text> {
    const theirs = clean(field, value, true)
    const kept = readPref(prefs[field])
    if (kept === null) return theirs
    const ours = clean(field, kept, false)
    if (theirs !== null || ours === null) {
      writePref(prefs[field], null)
      return theirs
    }
    const taken = clean(field, await setConfigIfUnset(host, settings[field], ours), true)
    if (taken !== null && readPref(prefs[field]) === kept) {
      writePref(prefs[field], null)
      announceConfigChanged()
    }
    return taken ?? ours
  }

  async function change(field: Field, text: Text): Promise<ConfigWriteResult | null> {
    const host = bound
    const value = clean(field, text, host !== null)
    if (!host) {
      // Other windows would take nothing for something that an Engine has taken over.
      writePref(prefs[field], value ?? '')
      apply({ ...now, [field]: value })
      return null
    }
    const result = await setConfigValue(host, settings[field], value ?? '')
    if (result.kind === 'unconfirmed') await readEngine(host)
    else if (result.kind !== 'unchanged') {
      writePref(prefs[field], null)
      apply({ ...now, [field]: value })
    }
    return result
  }

  return {
    loadLocal,
    follow,
    subscribe: changed.on,
    name: () => now.name,
    isBound: () => bound !== null,
    isShared: () => isShared,
    sync: (host: Host) => inTurn(() => readEngine(host)),
    /** Null: kept on this computer. */
    setName: (text: Text) => inTurn(() => change('name', text)),
    setColor: (text: Text) => inTurn(() => change('color', text)),
  }
}

const page = createVuzezSettings()
followPref(prefs.name, () => page.follow('name'))
followPref(prefs.color, () => page.follow('color'))

export const {
  loadLocal: loadLocalVuzezSettings,
  subscribe: subscribeVuzezSettings,
  name: currentVuzezName,
  isBound: vuzezSettingsBound,
  sync: syncVuzezSettings,
  setName: setVuzezName,
  setColor: setVuzezColor,
} = page

/** Whether others who use the Engine see the same name. */
export const useVuzezNameShared = (): boolean => useSyncExternalStore(page.subscribe, page.isShared)
