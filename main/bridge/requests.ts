/**
 * The only way from a page to its Engine and to the platform. Here the host holds each request against what pages may
 * ask, adds the keys that they never see, and after every wait makes sure that the answer still belongs to the folder
 * and the person that it was asked for.
 */
import type { Handlers } from '#core/channels/types.ts'
import type { Clock } from '#core/clock.ts'
import { keptArtifactPath, type RequestEnvelope, type RequestResult } from '#core/records/requests.ts'
import { isRouteAllowed } from '#core/routes/allowed.ts'
import type { HostTexts } from '#main/texts/texts.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { createPersonCheck, type PersonNeeds, type PlatformAccount } from './account.ts'
import { exchange, noAnswer, notSent, requestLimit, requestTimeoutFor } from './exchange.ts'
import type { RaiseFence } from './fence.ts'
import { isNewWorkRequest } from './newWork.ts'
import { IpcRefusedError } from './sender.ts'
import { canShare, type Sharing } from './sharing.ts'
import { type ResolveTarget, reaches } from './targets.ts'

export interface RequestNeeds extends PersonNeeds {
  clock: Clock
  account: PlatformAccount
  texts: Pick<HostTexts, 'hostTranslate'>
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
const failure = (status: number, code: string, message?: string): RequestResult => ({
  status,
  body: { error: { code, ...(message !== undefined && { message }) } },
})
const workspaceChanged = failure(409, 'workspace_changed')

/** Here a 401 is about the code that was sent, not about us. */
const saysItself = /\/oauth\/callback$|^\/api\/plugins\/shop-cart\/.*\/decision$/

export function createRequests(needs: RequestNeeds) {
  const { clock, account, accountEngineFor, fence, resolveRequestTarget, sharing, services } = needs
  const { isPersonKnown, comparePerson } = createPersonCheck(needs)

  const forwardRequest: ForwardRequest = async (window, envelope, expectedPerson) => {
    const { target, method, path, accountId, accountIncarnation, expectedWorkspace } = envelope
    const toPlatform = target === 'platform'
    const place = path.split('?', 1)[0]!
    const deletion = toPlatform && path === '/api/data/delete-account' && (method === 'POST' || method === 'DELETE')
    if (!(expectedPerson !== undefined && deletion) && !isRouteAllowed(target, method, path)) {
      throw new IpcRefusedError('Route not allowed')
    }

    const named = accountId ?? expectedPerson
    if (toPlatform && named !== undefined && !(await isPersonKnown(window))) return notSent
    const before = fence(window)

    const fenced = !toPlatform && expectedWorkspace !== undefined
    const inFolder = () => before.holds('folder', 'engine', 'connection')
    const writesFile = !toPlatform && method === 'PUT' && place === '/v1/workspace/files'
    if (fenced ? expectedWorkspace !== before.folder : writesFile) return workspaceChanged

    const sameIncarnation = () =>
      accountIncarnation === undefined ||
      (toPlatform &&
        before.person !== null &&
        accountId === before.person &&
        before.holds('window', 'person') &&
        needs.accountIncarnation(window) === accountIncarnation)
    if (accountId !== undefined && !(toPlatform && accountId === before.person)) return signedOut
    if (expectedPerson !== undefined && expectedPerson !== before.person) return signedOut
    if (!sameIncarnation()) return signedOut
    /** What the page must hear when it no longer is the person that it was; null while it is. */
    const lostPerson = async (unknown: RequestResult) => {
      const now = await comparePerson(window, before)
      return now === 'unknown' ? unknown : now === 'other' || !sameIncarnation() ? signedOut : null
    }

    const isNewWork = isNewWorkRequest(envelope)
    if (isNewWork && services.updateIsHolding()) {
      return failure(423, 'update_waiting', needs.texts.hostTranslate('update.holding'))
    }
    const body = envelope.body === undefined ? undefined : JSON.stringify(envelope.body)
    if (body !== undefined && Buffer.byteLength(body) > requestLimit) return failure(413, 'payload_too_large')
    if (isNewWork) services.pokeKeepAwake()

    const to = await resolveRequestTarget(window, target)
    if (!to) return notSent
    if (fenced && !(inFolder() && reaches(to, before.connection))) return workspaceChanged
    if (toPlatform) {
      const lost = await lostPerson(notSent)
      if (lost) return lost
      // Signed in, but the Engine has no key at the moment, as when it can't reach the platform to renew it.
      if (named !== undefined && to.token === null) return notSent
    }

    const url = new URL(path, to.base)
    if (url.origin !== to.base.origin) throw new IpcRefusedError('Route not allowed')
    const endsAt = clock.now() + requestTimeoutFor(method, url.pathname)
    const failed = (error: unknown) => services.logError(`${target} ${method} ${place}`, error)
    const send = async (token: string | null) => {
      const headers = headersFor(envelope, token, body !== undefined)
      const ask = () => exchange({ url, method, headers, body, fetch: to.fetch, endsAt }, { clock, failed })
      if (expectedPerson === undefined && canShare(envelope)) {
        return sharing.read(target, path, `${to.base.origin} ${token}`, ask)
      }
      const result = await ask()
      if (method !== 'GET') sharing.end(target)
      return result
    }

    let result = await send(to.token)
    if (!toPlatform) return fenced && !inFolder() ? workspaceChanged : result

    if (result.status === 401 && to.token !== null && !saysItself.test(place)) {
      if (!sameIncarnation()) return signedOut
      const mayRenew = accountEngineFor(window) === before.accountEngine
      const renewed = mayRenew ? await account.refreshPlatformToken(before.accountEngine, to.token) : null
      const lost = await lostPerson(noAnswer)
      if (lost) return lost
      if (renewed !== null && renewed !== to.token) result = await send(renewed)
    }
    return (await lostPerson(noAnswer)) ?? result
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

function headersFor(
  { target, method, path, artifactBinding, operationKey, ifMatch }: RequestEnvelope,
  token: string | null,
  hasBody: boolean,
) {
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
    ...(hasBody && { 'content-type': 'application/json' }),
    ...(operationKey !== undefined && { 'idempotency-key': operationKey }),
    ...(ifMatch !== undefined && { 'if-match': `"${ifMatch}"` }),
  }
}
