import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import type { AccountPerson } from '#core/records/hostState.ts'

interface Heard {
  person: string
  /** What the host said then. Once it says something else, it knows better. */
  before: string | undefined
  /** Null: they belong to none. */
  name: string | null
}

const heard = createStore<{ last: Heard | null }>(() => ({ last: null }))

/** The platform has just said to which organization somebody belongs. The host hears of it only with their next keys. */
export const hearOrganization = ({ id, org }: AccountPerson, name: string | null): void =>
  heard.setState({ last: { person: id, before: org, name } })

/** Null without one. */
export function useOrganizationName({ id, org }: AccountPerson): string | null {
  const last = useStore(heard, ({ last }) => last)
  return last?.person === id && last.before === org ? last.name : (org ?? null)
}
