/**
 * Accepting an invitation to a shared conversation, with signing in and changing the account on the way. The window can be
 * somebody else's after every wait: each step looks whether it still concerns who is signed in now.
 */
import { createStore } from 'zustand/vanilla'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { HostState } from '#core/records/hostState.ts'
import type { Off } from '#core/signal.ts'
import { confirmPlatformAccount } from '#renderer/foundation/cloud/account.ts'
import { latest } from '#renderer/foundation/latest.ts'
import type { AppState } from '#renderer/foundation/state/window/types.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { joinInvite } from '#renderer/foundation/thread/session.ts'
import { loadInvite } from './platform.ts'

export type InviteView =
  | { kind: 'loading' | 'not_found' | 'unavailable' }
  /** The name of who invites, or nothing. */
  | { kind: 'open' | 'expired' | 'revoked' | 'used' | 'wrong_account'; inviter: string }

export interface InviteNeeds {
  api: Pick<HostApi, 'request' | 'state' | 'signIn' | 'signOut'>
  token: string
  app: Pick<AppState, 'refresh' | 'open'>
  /** The conversation is open. */
  onDone(): void
}

export interface InviteAccount {
  signedIn: boolean
  id: string | null
}

/** One moment of the window: another account, or the same one signed in anew, makes it another. */
interface Epoch extends InviteAccount {
  revision: number
}

/** What the person has asked for and what isn't over. */
interface Action {
  kind: 'join' | 'signin' | 'switch'
  revision: number
  /** Whose window it should be in the end; null for anybody's. */
  expected: string | null
  stage?: 'signout' | 'signin'
}

type IsValid = () => boolean

interface State {
  epoch: Epoch
  seen: (InviteAccount & { view: InviteView }) | null
  problem: (Epoch & { text: string }) | null
  action: Action | null
}

const isSameAccount = (one: InviteAccount, other: InviteAccount) =>
  one.signedIn === other.signedIn && one.id === other.id

const loading: InviteView = { kind: 'loading' }

export const shownView = ({ epoch, seen }: State): InviteView =>
  seen && isSameAccount(seen, epoch) ? seen.view : loading

export const shownProblem = ({ epoch, problem }: State): string | null =>
  problem && problem.revision === epoch.revision && isSameAccount(problem, epoch) ? problem.text : null

/** An action goes on while the account changes in the way that it has asked for itself. */
export function isBusy({ epoch, action }: State): boolean {
  if (!action) return false
  if (action.revision === epoch.revision) return true
  if (action.revision + 1 !== epoch.revision) return false
  if (action.kind === 'switch') return !epoch.signedIn
  return action.kind === 'signin' && epoch.signedIn && (action.expected ?? epoch.id) === epoch.id
}

const personOf = (state: HostState | null) => (state?.account.signedIn && state.account.person?.id) || null

export type InviteFlow = ReturnType<typeof createInviteFlow>

export function createInviteFlow({ api, token, app, onDone }: InviteNeeds, account: InviteAccount) {
  const store = createStore<State>(() => ({
    epoch: { ...account, revision: 0 },
    seen: null,
    problem: null,
    action: null,
  }))
  const beginCheck = latest()
  let isShown = false
  /** Joined for somebody whose sign-in hasn't reached the window yet. */
  let deferred: { id: string; conversation: string; isValid: IsValid } | null = null

  const now = () => store.getState().epoch
  const readState = () => api.state().catch(() => null)

  function show(view: InviteView, whose: InviteAccount = now()) {
    const { signedIn, id } = whose
    store.setState({ seen: { signedIn, id, view } })
  }

  /** For somebody who is about to be signed in, it waits for them. */
  function report(text: string, id: string | null = null) {
    const epoch = now()
    const whose = id !== null && !epoch.signedIn ? { signedIn: true, id, revision: epoch.revision + 1 } : epoch
    store.setState({ problem: { ...whose, text } })
  }

  function reportUnconfirmed(id: string | null) {
    report(translate('invite.join_unconfirmed'), id)
    // The join has ended the check that a sign-in began: without another there is no page to say it on.
    if (shownView(store.getState()).kind === 'loading') void check()
  }

  function begin(action: Omit<Action, 'revision'>): Action {
    const begun = { ...action, revision: now().revision }
    store.setState({ action: begun, problem: null })
    return begun
  }

  const end = (action: Action) => {
    if (store.getState().action === action) store.setState({ action: null })
  }

  async function confirmHostAccount(id: string, isValid: IsValid): Promise<boolean> {
    if (!isValid()) return false
    const state = await readState()
    return isValid() && personOf(state) === id
  }

  /** Shows the conversation once everybody agrees whose it is. */
  async function finish(conversation: string, id: string, isValid: IsValid): Promise<boolean> {
    if (!(await confirmHostAccount(id, isValid))) return false
    try {
      await app.refresh()
    } catch {
      return false
    }
    if (!(await confirmHostAccount(id, isValid))) return false
    if (!(await confirmPlatformAccount(api, id)) || !(await confirmHostAccount(id, isValid))) return false
    app.open(conversation)
    onDone()
    return true
  }

  async function check(): Promise<void> {
    const isLatest = beginCheck()
    const { revision, signedIn, id } = now()
    const isValid = () => isShown && isLatest() && now().revision === revision
    const loaded = await loadInvite(api, token)
    if (!isValid()) return
    if (loaded.kind !== 'ok') return show({ kind: loaded.kind })

    const { state } = loaded.invite
    const inviter = loaded.invite.inviter?.displayName ?? ''
    if (state === 'expired' || state === 'revoked') return show({ kind: state, inviter })
    const isTaken = () => isBusy(store.getState()) || store.getState().action?.stage === 'signin'
    const offer = () => {
      if (shownView(store.getState()).kind !== 'wrong_account') show({ kind: 'open', inviter })
    }
    if (state === 'pending' || !signedIn || isTaken()) return offer()

    // Used, perhaps by this very person: the platform knows.
    if (id === null || !(await confirmHostAccount(id, isValid))) {
      if (isValid()) show({ kind: 'unavailable' })
      return
    }
    if (isTaken()) return offer()
    const outcome = await joinInvite(api, token, id)
    if (!isValid()) return
    if (outcome.kind === 'joined') {
      const isDone = await finish(outcome.joined.threadId, id, isValid)
      if (!isDone && isValid()) show({ kind: 'unavailable' })
    } else if (outcome.kind === 'not_found') show({ kind: 'not_found' })
    else if (outcome.kind === 'not_sent') show({ kind: 'unavailable' })
    else show({ kind: outcome.kind, inviter })
  }

  /** The person wants to join; signed out, they sign in first. */
  async function join(): Promise<void> {
    if (isBusy(store.getState())) return
    beginCheck()
    const { signedIn, id: before } = now()
    const action = begin({ kind: signedIn ? 'join' : 'signin', expected: before })
    let { revision } = action
    let arriving: string | null = null
    const isValid = () => {
      const epoch = now()
      if (arriving !== null && epoch.revision === revision + 1 && epoch.signedIn && epoch.id === arriving) {
        revision = epoch.revision
        arriving = null
      }
      return isShown && epoch.revision === revision
    }
    let id = before
    try {
      if (!signedIn) {
        const state = await api.signIn({ invite: token })
        id = arriving = personOf(state)
        if (id === null) {
          if (isValid()) report(state.account.message ?? state.engine.message ?? translate('signin.failed'))
          return
        }
        action.expected = id
      }
      await joinAs(id, isValid)
    } catch {
      if (isValid()) reportUnconfirmed(id)
    } finally {
      end(action)
    }
  }

  async function joinAs(id: string | null, isValid: IsValid): Promise<void> {
    const fail = () => {
      if (isValid()) reportUnconfirmed(id)
    }
    if (id === null || !(await confirmHostAccount(id, isValid))) return fail()
    const outcome = await joinInvite(api, token, id)
    if (!isValid()) return
    beginCheck()
    if (outcome.kind === 'joined') {
      const conversation = outcome.joined.threadId
      if (!now().signedIn || now().id !== id) deferred = { id, conversation, isValid }
      else if (!(await finish(conversation, id, isValid))) fail()
    } else if (outcome.kind === 'not_sent') fail()
    else {
      const view = shownView(store.getState())
      const inviter = 'inviter' in view ? view.inviter : ''
      const { kind } = outcome
      show(kind === 'not_found' ? { kind } : { kind, inviter }, { signedIn: true, id })
    }
  }

  /** The sign-in that a join waits for has arrived, or somebody else's. */
  async function resumeJoin(): Promise<void> {
    const { signedIn, id } = now()
    if (!deferred || !signedIn) return
    const join = deferred
    deferred = null
    if (join.id !== id || !join.isValid()) return
    beginCheck()
    if (!(await finish(join.conversation, join.id, join.isValid)) && join.isValid()) reportUnconfirmed(join.id)
  }

  /** The invitation is for another account of the person. */
  async function switchAccount(): Promise<void> {
    if (isBusy(store.getState())) return
    const start = now()
    const action = begin({ kind: 'switch', stage: 'signout', expected: start.id })
    const isCurrent = () => isShown && store.getState().action === action
    const isUnchanged = () => isCurrent() && isSameAccount(now(), start)
    /** Somebody else has signed in meanwhile, elsewhere. */
    const isTaken = (by: string | null = null) => {
      const { signedIn, id } = now()
      return signedIn && id !== start.id && id !== by
    }
    const stay = () => {
      if (isUnchanged()) report(translate('invite.signout_failed'))
    }
    let isSignedOut = false
    let isDone = false
    try {
      if ((await api.signOut()).account.signedIn) return stay()
      isSignedOut = true
      const left = await readState()
      if (!isCurrent()) return
      if (left?.account.signedIn) {
        if (left.account.person?.id === start.id) stay()
        return
      }
      if (isTaken()) return
      action.stage = 'signin'
      const state = await api.signIn({ invite: token })
      if (!isCurrent()) return
      const id = personOf(state)
      if (id === null) {
        if (!isTaken()) report(state.account.message ?? translate('signin.failed'))
        return
      }
      const arrived = await readState()
      isDone = isCurrent() && personOf(arrived) === id && !isTaken(id)
    } catch {
      if (!isSignedOut) stay()
      else if (isCurrent() && !isTaken()) report(translate('signin.failed'))
    } finally {
      const isStill = isCurrent()
      end(action)
      if (isDone && isStill) void check()
    }
  }

  return {
    store,
    check,
    join,
    switchAccount,
    /** Whose window it is now. */
    setAccount(next: InviteAccount) {
      const epoch = now()
      if (isSameAccount(epoch, next)) return
      store.setState({ epoch: { ...next, revision: epoch.revision + 1 } })
      void check()
      void resumeJoin()
    },
    start(): Off {
      isShown = true
      void check()
      return () => {
        isShown = false
        deferred = null
        beginCheck()
      }
    },
  }
}
