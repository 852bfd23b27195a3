import { useEffect, useState } from 'react'
import { latest } from '#renderer/foundation/latest.ts'
import { onRecordsChanged } from '#renderer/foundation/kept/records.ts'
import { useCrew } from '#renderer/foundation/notices/crew.ts'
import type { VuzezIdentity } from '#renderer/foundation/notices/crewTypes.ts'
import { useOwnEdit } from '#renderer/foundation/state/ownEdits.ts'
import { readChanges } from '#renderer/vuzez/crew/changes.ts'
import { crewFormEdits, crewForms, type FormFields as Fields } from '#renderer/vuzez/crew/forms.ts'
import { isSameSpecialist } from '#renderer/vuzez/crew/registry.ts'

export const writtenFields = ['name', 'purpose', 'instructions'] as const

/** What can be changed. Choices that belong together are one. */
const parts = [
  ...writtenFields.map((field) => [field] as const),
  ['color'],
  ['model', 'providerId', 'externalAgentId'],
  ['permissionPosture', 'childPosture'],
] as const
type Part = (typeof parts)[number]
type Field = Part[number]

const isWritten = (part: Part) => (writtenFields as readonly Field[]).includes(part[0])
const valuesOf = (part: Part, of: Partial<VuzezIdentity> | Fields): Fields =>
  Object.fromEntries(part.map((field) => [field, (of as Fields)[field] || null]))
const isSame = (part: Part, one: Partial<VuzezIdentity> | Fields, other: Partial<VuzezIdentity> | Fields) =>
  JSON.stringify(valuesOf(part, one)) === JSON.stringify(valuesOf(part, other))

/**
 * Everything in it outlives the page, until it is saved or given up. New ones are one form, whatever their ids. Where
 * something was changed elsewhere since it was begun, words stay, and `others` has those that are saved by now; a choice
 * gives way.
 */
export function useSpecialistForm(identity: VuzezIdentity, isNew: boolean) {
  const { edit, write } = useOwnEdit(crewFormEdits, crewForms + (isNew ? 'new:' : `${identity.id}:`))
  const { now = {}, was = {}, id = identity.id } = edit ?? {}
  const begun = parts.filter((part) => part[0] in now && (isWritten(part) || isSame(part, was, identity)))
  const form: VuzezIdentity = { ...identity, id }
  for (const part of begun) Object.assign(form, Object.fromEntries(part.map((field) => [field, now[field]])))

  const isOvertaken = (field: (typeof writtenFields)[number]) =>
    field in now && !isSame([field], was, identity) && !isSame([field], now, identity)

  function change(next: Partial<VuzezIdentity>) {
    const changed = { ...form, ...next }
    const left = parts.filter(
      (part) => (begun.includes(part) || part.some((field) => field in next)) && !isSame(part, changed, identity),
    )
    const before = left.flatMap((part) =>
      Object.entries(valuesOf(part, isWritten(part) && begun.includes(part) ? was : identity)),
    )
    const all = parts.flatMap((part) => Object.entries(valuesOf(part, identity)))
    const after = left.flatMap((part) => part.map((field) => [field, changed[field] ?? null]))
    write?.(left.length ? { id, now: Object.fromEntries(after), was: Object.fromEntries([...all, ...before]) } : null)
  }

  return {
    /** It is known what was begun. */
    isReady: write !== null,
    form,
    isChanged: !isSameSpecialist(form, identity),
    others: Object.fromEntries(
      writtenFields.filter(isOvertaken).map((field) => [field, identity[field] ?? '']),
    ) as Partial<Record<(typeof writtenFields)[number], string>>,
    change,
    finish: () => write?.(null),
  }
}

/** Somebody whose form was begun and isn't saved. */
export interface LeftForm {
  /** As it was when they began. A new one has no name. */
  identity: VuzezIdentity
  /** As it would be called. */
  name: string
  /** It has no place in the crew: it is new, or was removed meanwhile. */
  isAlone: boolean
}

/** By their ids; `new` for one that isn't there yet. Looks again when `moment` is another. */
export function useLeftForms(moment: unknown): ReadonlyMap<string, LeftForm> {
  const { crew } = useCrew()
  const [forms, setForms] = useState<ReadonlyMap<string, LeftForm>>(new Map())
  // biome-ignore lint/correctness/useExhaustiveDependencies: whoever is removed leaves their form behind
  useEffect(() => {
    const begin = latest()
    async function look() {
      const isLatest = begin()
      const [left, changes] = await Promise.all([crewFormEdits.left(crewForms), readChanges()])
      const isRemoved = (id: string) => changes.some((change) => change.id === id && !change.identity)
      const all = [...left].map(([about, { now, was }]): [string, LeftForm] => {
        const id = about.slice(crewForms.length, -1)
        const isNew = id === 'new'
        const { name, purpose, color, instructions, ...choices } = was
        const identity: VuzezIdentity = {
          ...{ ...choices, id, name: isNew ? '' : name || id },
          ...{ purpose: purpose ?? '', color: color ?? 'scout', instructions: instructions ?? undefined },
        }
        return [id, { identity, name: now['name'] || identity.name, isAlone: isNew || isRemoved(id) }]
      })
      if (isLatest()) setForms(new Map(all))
    }
    const again = () => void look().catch(() => {})
    again()
    const off = onRecordsChanged((keys) => keys.some((key) => key.startsWith(crewForms)) && again())
    return () => {
      begin()
      off()
    }
  }, [moment, crew])
  return forms
}
