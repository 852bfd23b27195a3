/**
 * The only way from a page to its Engine and to the platform. Here the host holds each request against what pages may
 * ask, adds the keys that they never see, and after every wait makes sure that the answer still belongs to the folder
 * and the person that it was asked for.
 */
import type { Handlers } from '#core/channels/types.ts'
import type { Clock } from '#core/clock.ts'
import type { LineName } from '#core/engine/table.ts'
import { keptArtifactPath, type RequestEnvelope, type RequestResult } from '#core/records/requests.ts'
import { isRouteAllowed } from '#core/routes/allowed.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { createPersonCheck, type PersonNeeds, type PlatformAccount } from './account.ts'
import { exchange, noAnswer, notSent, requestLimit, requestTimeoutFor } from './exchange.ts'
import type { RaiseFence } from './fence.ts'
import { isNewWorkRequest } from './newWork.ts'
import { IpcRefusedError } from './sender.ts'
import { canShare, type Sharing } from './sharing.ts'
import type { ResolveTarget, Target } from './targets.ts'

export interface RequestNeeds extends PersonNeeds {
  clock: Clock
  account: PlatformAccount
  fence: RaiseFence
  resolveRequestTarget: ResolveTarget
  sharing: Sharing
  accountIncarnation(window: WindowContext): string | null
  services: RequestServices
}

export interface RequestServices {
  logError(context: string, error: unknown): void
  /** An update waits for the work to end, or is being installed. */
  updateIsHolding(): boolean
  /** In words, for whoever would begin something. */
  whatHoldsUpdate(): string
  /** Work begins: the computer should stay awake. */
  pokeKeepAwake(): void
}

/** For the host's own callers: also lets the deletion of an account pass, which pages can't ask for. */
export type ForwardRequest = (
  window: WindowContext,
  envelope: RequestEnvelope,
  expectedPerson?: string,
) => Promise<RequestResult>

const signedOut: RequestResult = { status: 401, body: null }
const workspaceChanged: RequestResult = { status: 409, body: { error: { code: 'workspace_changed' } } }
const tooLarge: RequestResult = { status: 413, body: { error: { code: 'payload_too_large' } } }

const placeOf = ({ path }: RequestEnvelope) => path.split('?', 1)[0]!

const isDeletion = ({ target, method, path }: RequestEnvelope) =>
  target === 'platform' && path === '/api/data/delete-account' && (method === 'POST' || method === 'DELETE')

/** Everybody may read an invitation, before they have any account. */
const isOpen = (envelope: RequestEnvelope) =>
  envelope.target === 'platform' && envelope.method === 'GET' && /^\/v1\/invites\/[^/]+$/.test(placeOf(envelope))

/** Must never land in another folder, so it has to name its own. */
const fileWrite: LineName = 'PUT /v1/workspace/files'
const isFileWrite = (envelope: RequestEnvelope) =>
  envelope.target === 'engine' && `${envelope.method} ${placeOf(envelope)}` === fileWrite

/** Here a 401 is about the code that was sent, not about the person. */
const saysItself = /\/oauth\/callback$|^\/api\/plugins\/shop-cart\/.*\/decision$/

export function createRequests(needs: RequestNeeds) {
  const { clock, account, accountEngineFor, fence, resolveRequestTarget, sharing, services } = needs
  const { isPersonKnown, comparePerson } = createPersonCheck(needs)

  const forwardRequest: ForwardRequest = async (window, envelope, expectedPerson) => {
    const { target, method, path, accountId, accountIncarnation, expectedWorkspace } = envelope
    const toPlatform = target === 'platform'
    const mayPass = isRouteAllowed(target, method, path) || (expectedPerson !== undefined && isDeletion(envelope))
    if (!mayPass) throw new IpcRefusedError('Route not allowed')

    if (isOpen(envelope)) {
      const base = account.platformBaseUrl()
      return base
        ? prepare(window, envelope, undefined, { base, token: null, fetch: account.platformFetch })(null)
        : notSent
    }
    // Sent without a key, this would come back as "signed out", and pages would believe it.
    if (toPlatform && !(await isPersonKnown(window))) return notSent
    const before = fence(window)
    const fenced = !toPlatform && expectedWorkspace !== undefined
    if (fenced ? expectedWorkspace !== before.folder : isFileWrite(envelope)) return workspaceChanged
    const isFor = (id: string | undefined) => id === undefined || (toPlatform && id === before.person)
    const isSameSignIn = () =>
      accountIncarnation === undefined || needs.accountIncarnation(window) === accountIncarnation
    if (!isFor(accountId) || !isFor(expectedPerson) || !isSameSignIn()) return signedOut
    /** What to answer when somebody else is there by now, or (`unknown`) nobody can say; null when nothing changed. */
    async function lost(unknown: RequestResult) {
      const now = await comparePerson(window, () => before.holds('person') && isSameSignIn())
      if (now === 'unknown') return unknown
      return now === 'same' ? null : signedOut
    }

    const isNewWork = isNewWorkRequest(envelope)
    if (isNewWork && services.updateIsHolding()) {
      return { status: 423, body: { error: { code: 'update_waiting', message: services.whatHoldsUpdate() } } }
    }
    const body = envelope.body === undefined ? undefined : JSON.stringify(envelope.body)
    if (body !== undefined && Buffer.byteLength(body) > requestLimit) return tooLarge
    if (isNewWork) services.pokeKeepAwake()

    const to = await resolveRequestTarget(window, target)
    if (!to) return notSent
    if (!toPlatform) {
      // An Engine that has ended or started again is still the one of this folder.
      const isInFolder = () => !fenced || before.holds('folder', 'engine')
      if (!isInFolder()) return workspaceChanged
      const result = await prepare(window, envelope, body, to)(to.token)
      return isInFolder() ? result : workspaceChanged
    }
    const instead = await lost(notSent)
    if (instead) return instead
    // Signed in, but the Engine has no key at the moment, as when it can't reach the platform to renew it.
    if (before.person !== null && to.token === null) return notSent

    const send = prepare(window, envelope, body, to, expectedPerson === undefined)
    let result = await send(to.token)
    if (result.status === 401 && to.token !== null && !saysItself.test(placeOf(envelope))) {
      const renewed = await account.refreshPlatformToken(accountEngineFor(window), to.token)
      const instead = await lost(notSent)
      if (instead) return instead
      if (renewed !== null && renewed !== to.token) result = await send(renewed)
    }
    return (await lost(noAnswer)) ?? result
  }

  /** Answers the function that sends a request with a key, each time within what is left of its time. */
  function prepare(
    window: WindowContext,
    envelope: RequestEnvelope,
    body: string | undefined,
    { base, fetch }: Target,
    mayShare = true,
  ) {
    const { target, method, path } = envelope
    const url = new URL(path, base)
    if (url.origin !== base.origin) throw new IpcRefusedError('Route not allowed')
    const endsAt = clock.elapsed() + requestTimeoutFor(method, url.pathname)
    const failed = (error: unknown) => services.logError(`${target} ${method} ${placeOf(envelope)}`, error)
    return async (token: string | null) => {
      const headers = headersFor(envelope, token)
      const ask = () => exchange({ url, method, headers, body, fetch, endsAt }, { clock, failed })
      if (mayShare && canShare(envelope)) return sharing.read(target, path, `${base.origin} ${token}`, window, ask)
      const result = await ask()
      if (method !== 'GET') sharing.end(target)
      return result
    }
  }

  return {
    forwardRequest,
    handlers: {
      'vl:request'(window, envelope) {
        const exported = envelope.target === 'platform' && envelope.path.split('?', 1)[0] === '/api/data/export'
        if (exported) throw new IpcRefusedError('Use the export dialog')
        return forwardRequest(window, envelope)
      },
    } satisfies Partial<Handlers<WindowContext>>,
  }
}

function headersFor(envelope: RequestEnvelope, token: string | null): Record<string, string> {
  const { target, method, path, body, artifactBinding, operationKey, ifMatch } = envelope
  const run = target === 'platform' && method === 'GET' ? keptArtifactPath.exec(path)?.[1] : undefined
  return {
    accept: 'application/json',
    ...(run !== undefined &&
      artifactBinding && {
        'x-vlc-run-id': run,
        'x-vlc-workspace-id': artifactBinding.workspaceId,
        'x-vlc-capability-version': artifactBinding.capabilityVersion,
        'x-vlc-execution-authority': artifactBinding.executionAuthority,
      }),
    ...(token !== null && { authorization: `Bearer ${token}` }),
    ...(body !== undefined && { 'content-type': 'application/json' }),
    ...(operationKey !== undefined && { 'idempotency-key': operationKey }),
    ...(ifMatch !== undefined && { 'if-match': `"${ifMatch}"` }),
  }
}
