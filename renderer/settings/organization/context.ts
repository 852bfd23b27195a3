/** The organization of whoever is signed in, for the pages of the settings. Nothing else asks about it. */
import { createContext, useCallback, useContext, useEffect, useMemo, useRef, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { HostState } from '#core/records/hostState.ts'
import type { PlatformRefusal, PlatformResult } from '#renderer/foundation/cloud/call.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { hearOrganization } from '#renderer/foundation/state/shared/organizationName.ts'
import { isGone, lookupOrganization, type OrgPlace } from './client.ts'
import type { Organization, OrganizationDetail, OrgRole } from './records.ts'

export type Capability =
  | 'org.member.invite'
  | 'org.member.role.write'
  | 'org.member.remove'
  | 'org.audit.read'
  | 'org.policy.write'
  | 'org.sso.write'
  | 'org.billing.read'
  | 'org.billing.write'

export interface OrganizationContext {
  place: OrgPlace
  organization: Organization
  role: OrgRole
  /** The id of the person. */
  me: string
  can(capability: Capability): boolean
  /** Rises when everything must be read again. */
  tick: number
  /** The person's own place in the organization has changed. */
  changed(): void
}

export interface FoundOrganization {
  state: 'loading' | 'ready' | 'none' | 'unread' | 'signed_out'
  context: OrganizationContext | null
  retry(): void
}

const nowhere: FoundOrganization = { state: 'signed_out', context: null, retry() {} }

const Found = createContext(nowhere)
export const OrganizationProvider = Found.Provider

export const useOrganizationState = (): FoundOrganization => useContext(Found)
export const useOrganization = (): OrganizationContext | null => useContext(Found).context

interface Looked {
  /** Whose it is. */
  account: string
  /** The one that was asked for; null: any. */
  asked: string | null
  answer: OrganizationDetail | null | 'unread'
}

const idOf = (looked: Looked | null) =>
  looked?.answer && looked.answer !== 'unread' ? looked.answer.organization.id : null

/** Looks again whenever the person comes back to the window. What is known stays while nobody answers. */
export function useFoundOrganization(api: HostApi, host: HostState, selected: string | null): FoundOrganization {
  const person = HOST_CAN.platform && host.account.signedIn ? (host.account.person?.id ?? null) : null
  const account = JSON.stringify([person, host.account.incarnation ?? null])
  const [looked, setLooked] = useState<Looked | null>(null)
  const [tick, setTick] = useState(0)
  const [begin] = useState(latest)
  const changed = useCallback(() => setTick((count) => count + 1), [])

  const own = looked?.account === account ? looked : null
  /** That there is no such organization says nothing about others. */
  const isMeant = selected === null ? own?.answer !== null || own.asked === null : selected === idOf(own)
  const known = own && (isMeant || selected === own.asked) ? own : null
  /** What is asked for. An address that names what is there already asks for nothing new. */
  const [goal, setGoal] = useState({ account, id: selected })
  if (goal.account !== account || (own && !known && selected !== goal.id)) setGoal({ account, id: selected })

  useEffect(() => {
    if (person === null) return
    addEventListener('focus', changed)
    return () => removeEventListener('focus', changed)
  }, [person, changed])

  /** Later looks mean the one that was found. */
  const last = useRef<string | null>(null)
  last.current = idOf(own)
  const profile = useRef(host.account.person)
  profile.current = host.account.person
  // biome-ignore lint/correctness/useExhaustiveDependencies: each tick looks again
  useEffect(() => {
    if (person === null) return
    const isLatest = begin()
    const { account, id: asked } = goal
    const hear = (name: string | null) => isLatest() && profile.current && hearOrganization(profile.current, name)
    void lookupOrganization(api, person, asked ?? last.current, hear).then((answer) => {
      if (!isLatest()) return
      const isSame = (before: Looked | null) => before?.account === account && before.asked === asked
      setLooked((before) => (answer === 'unread' && isSame(before) ? before : { account, asked, answer }))
    })
    return () => void begin()
  }, [api, person, goal, tick, begin])

  const detail = known?.answer && known.answer !== 'unread' ? known.answer : null
  const id = detail?.organization.id
  const place = useMemo(() => (person && id ? { host: api, person, id } : null), [api, person, id])
  return useMemo(() => {
    if (!place || !detail) {
      const found = known?.answer === 'unread' ? 'unread' : known ? 'none' : 'loading'
      return { state: person === null ? 'signed_out' : found, context: null, retry: changed }
    }
    const { organization, role, capabilities } = detail
    const can = (capability: Capability) => capabilities?.includes(capability) === true
    return {
      state: 'ready',
      context: { place, organization, role, me: place.person, can, tick, changed },
      retry: changed,
    }
  }, [place, detail, known, person, tick, changed])
}

export interface OrgLoad<Value> {
  /** What was read last; null until then, and once the person may not read it any more. */
  value: Value | null
  /** The revision that a change must name. */
  etag: string | null
  refusal: PlatformRefusal | null
  /** Completes when the answer is there. */
  reload(): Promise<void>
}

/** `load` is the same function each time, or null when the person may not have it. */
export function useOrgLoad<Value>(load: ((place: OrgPlace) => Promise<PlatformResult<Value>>) | null): OrgLoad<Value> {
  const org = useOrganization()
  const place = org?.place ?? null
  const key = place && load ? JSON.stringify([place.person, place.id, org?.role]) : null
  const [read, setRead] = useState<(Omit<OrgLoad<Value>, 'reload'> & { key: string }) | null>(null)
  const [begin] = useState(latest)

  const reload = useCallback(async () => {
    if (!place || !load || key === null) return
    const isLatest = begin()
    const answer = await load(place)
    if (!isLatest()) return
    setRead((before) => {
      if (answer.ok) return { key, value: answer.value, etag: answer.etag ?? null, refusal: null }
      const { refusal } = answer
      const stays = before?.key === key && !isGone(refusal.status) ? before : null
      return { key, value: stays?.value ?? null, etag: stays?.etag ?? null, refusal }
    })
  }, [place, load, key, begin])

  const tick = org?.tick
  // biome-ignore lint/correctness/useExhaustiveDependencies: each tick reads again
  useEffect(() => {
    void reload()
    return () => void begin()
  }, [reload, tick, begin])

  const now = read?.key === key ? read : null
  return { value: now?.value ?? null, etag: now?.etag ?? null, refusal: now?.refusal ?? null, reload }
}
