/** What the account page shows about the signed-in person's data: whether it is being deleted, and exporting it. */
import { createStore } from 'zustand/vanilla'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { AccountDeletion } from '#core/records/account.ts'
import type { RequestResult } from '#core/records/requests.ts'
import type { Off } from '#core/signal.ts'
import { noteAccountEnd } from '#renderer/foundation/kept/traces.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { read, record } from '#core/records/open.ts'

export interface AccountPrivacyState {
  /** Something is under way; nothing else can begin. */
  busy: boolean
  /** Null when it couldn't be read. */
  deletion: AccountDeletion | null
  /** What to tell about the last action. */
  note: 'privacy.unconfirmed' | 'privacy.export_failed' | 'session.reauth_required' | null
}

/** A host that can't do the last two leaves them out. */
export type PrivacyHost = Pick<HostApi, 'request' | 'signIn' | 'signOut'> &
  Partial<Pick<HostApi, 'changeAccountDeletion' | 'exportAccountData'>>

export interface AccountPrivacyStore {
  subscribe(listener: () => void): Off
  snapshot(): AccountPrivacyState
  refresh(): Promise<void>
  /** Schedules the deletion, or cancels it: whichever the state allows. */
  change(): Promise<void>
  download(): Promise<void>
  signIn(): Promise<void>
}

const blockers = new Map<string, TextKey>([
  ['provider_delete_unconfirmed', 'privacy.executing_confirm'],
  ['account_chat_cleanup_pending', 'privacy.executing_work'],
  ['external_cleanup_unconfigured', 'privacy.executing_service'],
  ['edge_account_cleanup_unconfigured', 'privacy.executing_service'],
  ['edge_account_cleanup_unconfirmed', 'privacy.executing_service'],
  ['sandbox_provider_identity_missing', 'privacy.executing_service'],
])

export const deletionBlockerKey = (code: string): TextKey => blockers.get(code) ?? 'privacy.executing_other'

export function deletionStatusKey(deletion: AccountDeletion | null): TextKey {
  if (!deletion) return 'privacy.unknown'
  const { status, blockerCode } = deletion
  return status === 'executing' && blockerCode ? deletionBlockerKey(blockerCode) : `privacy.${status}`
}

export function deletionAction(deletion: AccountDeletion | null): 'schedule' | 'cancel' | null {
  if (deletion?.status === 'scheduled') return 'cancel'
  return deletion && ['not_scheduled', 'canceled', 'failed'].includes(deletion.status) ? 'schedule' : null
}

const DeletionAnswer = record(() => ({ deletion: AccountDeletion }))

/** Null for anything but a record of this very person. */
export function deletionFromAnswer(answer: RequestResult | null, personId: string): AccountDeletion | null {
  const deletion = answer?.status === 200 ? read(DeletionAnswer, answer.body)?.deletion : null
  return deletion?.userId === personId ? deletion : null
}

export async function readAccountDeletion({ request }: Pick<HostApi, 'request'>, personId: string) {
  const answer = await request({ target: 'platform', method: 'GET', path: '/api/data/delete-account' }).catch(
    () => null,
  )
  return deletionFromAnswer(answer, personId)
}

/** Answers what to tell the person when they are still signed in; null when it is done. */
export async function signOut(api: Pick<HostApi, 'signOut'>): Promise<string | null> {
  const account = (await api.signOut().catch(() => null))?.account
  if (account && !account.signedIn && account.person === null) return null
  return account?.message ?? translate('common.sign_out_failed')
}

/** Signs out and begins a new sign-in. False when the person is still signed in: then nothing begins. */
export async function signInAgain(api: Pick<HostApi, 'signIn' | 'signOut'>): Promise<boolean> {
  const state = await api.signOut().catch(() => null)
  if (!state || state.account.signedIn) return false
  api.signIn({}).catch(() => {})
  return true
}

export function createAccountPrivacyStore(api: PrivacyHost, personId: string): AccountPrivacyStore {
  const store = createStore<AccountPrivacyState>(() => ({ busy: false, deletion: null, note: null }))
  const readDeletion = () => readAccountDeletion(api, personId)

  /** One thing at a time. What it answers becomes the state; it says itself whether something still goes on. */
  async function act(
    run: () => Promise<Partial<AccountPrivacyState>>,
    first: Partial<AccountPrivacyState> = { note: null },
  ) {
    if (store.getState().busy) return
    store.setState({ busy: true, ...first })
    store.setState({ busy: false, ...(await run()) })
    const { deletion } = store.getState()
    if (deletion) noteAccountEnd(personId, (deletion.status === 'scheduled' && deletion.hardDeleteAt) || null)
  }

  return {
    subscribe: (listener) => store.subscribe(() => listener()),
    snapshot: store.getState,
    refresh: () => act(async () => ({ deletion: await readDeletion() })),
    async change() {
      const { changeAccountDeletion } = api
      const action = deletionAction(store.getState().deletion)
      if (!action || !changeAccountDeletion) return
      await act(async () => {
        const answer = await changeAccountDeletion(personId, action).catch(() => ({ status: 503, body: null }))
        // The person thought better of it.
        if (!answer) return {}
        const deletion = deletionFromAnswer(answer, personId) ?? (await readDeletion())
        const isDone = deletion?.status === (action === 'schedule' ? 'scheduled' : 'canceled')
        return { deletion, note: isDone ? null : 'privacy.unconfirmed' }
      })
    },
    async download() {
      const { exportAccountData } = api
      if (!exportAccountData) return
      await act(async () => {
        const result: string = await exportAccountData(personId).catch(() => 'failed')
        if (result === 'reauth') return { note: 'session.reauth_required' }
        return { note: result === 'failed' ? 'privacy.export_failed' : null }
      })
    },
    // Once it has begun, the person goes on in their browser, and another account replaces this page's state. Until
    // then the page goes on saying why they should.
    signIn: () => act(async () => ({ busy: await signInAgain(api) }), {}),
  }
}
