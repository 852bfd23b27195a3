/** From a message on the home page to a conversation on a cloud computer. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { isRecord, parseJson } from '#core/records/open.ts'
import { encodePathSegment } from '#core/routes/allowed.ts'
import {
  type CloudRoute,
  loadPlatformModelProviders,
  validatePlatformRoute,
} from '#renderer/composer/models/platformProviders.ts'
import type { CloudModel, CloudStart, HomeProject } from '#renderer/composer/home/slots.ts'
import { ensureModelKey, keyProblem } from '#renderer/composer/models/cloud/keyAsk.ts'
import { rememberRoute, routeOf } from '#renderer/composer/models/cloud/routes.ts'
import { askPlatform } from '#renderer/foundation/cloud/call.ts'
import { startWaitText, workLossNotice } from '#renderer/foundation/cloud/computers.ts'
import { ensureGitHubBindings } from '#renderer/foundation/cloud/repositories.ts'
import { createCloudSession, getPlacesSnapshot, startCloudComputer } from '#renderer/foundation/cloud/stores.ts'
import { type ComposerProblem, type ComposerResult, isEmptyDraft } from '#renderer/foundation/kept/draft.ts'
import type { PrefKey } from '#renderer/foundation/kept/keys.ts'
import { readPref, writePref } from '#renderer/foundation/kept/prefs.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import type { OperationKey } from '#renderer/foundation/thread/types.ts'
import { pageToasts } from '#renderer/kit/toast/toastManager.ts'
import { composerStore, draftScope, flushDraft } from '#renderer/foundation/kept/drafts.ts'
import { loadCloudThreadSummaries } from '#renderer/foundation/state/list/listings.ts'
import { resetNewSessionPlace } from './startPlace.ts'

/** A conversation that was made for a message which hasn't arrived there yet. */
interface Begun {
  /** Where it works: a message that is to go elsewhere wants another one. */
  place: string
  key: OperationKey
  threadId: string
  computerId: string | null
  /** The message that it was last begun with, and who was to answer it. */
  message: OperationKey
  route: CloudRoute | null
}

/**
 * By person and project. Whoever edits the message and sends it again means the same conversation, also after a reload: the
 * draft is there again, too.
 */
const begunFor = (person: string, project: HomeProject | undefined) =>
  `cloud-start:${JSON.stringify([person, project?.id ?? null])}` as const

function readBegun(owner: PrefKey): Begun | null {
  const own = parseJson(readPref(owner))
  return isRecord(own) && typeof own.threadId === 'string' ? (own as unknown as Begun) : null
}
const keepBegun = (owner: PrefKey, own: Begun | null) => writePref(owner, own && JSON.stringify(own))

const problem = (message: string): ComposerProblem => ({ kind: 'error', message })
const notDone = () => problem(translate('actions.not_done'))

export async function startInCloud(start: CloudStart): Promise<ComposerResult> {
  const { api, draft, project, scope, isSameAccount, sendInto } = start
  const { account } = (await api.state().catch(() => null)) ?? {}
  const person = account?.person?.id
  const incarnation = account?.incarnation
  const environment = getPlacesSnapshot().cloud?.find(({ id }) => id === start.start.environment?.id)
  if (!person || !incarnation || !environment) return notDone()

  const owner = begunFor(person, project)
  const place = JSON.stringify([environment.id, start.start.branch])
  const earlier = readBegun(owner)
  const isEmpty = earlier ? await isUntouched(api, person, earlier) : false
  if (isEmpty === null) return notDone()
  const repeated = isEmpty && earlier?.message === draft.operationKey ? earlier.route : null
  const route = await chosenRoute(api, person, incarnation, routeOf(scope), repeated)
  if (typeof route === 'string') {
    const chip = project ? '[data-project-composer] [data-model-chip]' : '[data-model-chip]'
    if (route === 'settings.choose_model') document.querySelector<HTMLElement>(chip)?.click()
    return problem(translate(route))
  }
  const { reasoning_effort: effort = null, ...model } = { ...route }

  const unreachable = await ensureGitHubBindings(
    api,
    environment.repositories.map(({ repo }) => repo),
  )
  if (unreachable !== null) return problem(translate('environment.repo_unreachable', { repo: unreachable }))
  if (!(await isSameAccount())) return notDone()

  let own = isEmpty && earlier?.place === place ? { ...earlier, route, message: draft.operationKey } : null
  if (own) keepBegun(owner, own)
  else {
    const key: OperationKey = `${earlier ? newOperationKey() : draft.operationKey}-thread`
    const made = await createCloudSession({
      ...{ environmentId: environment.id, branch: start.start.branch, operationKey: key, ...model },
      ...{ accountId: person, accountIncarnation: incarnation, projectId: project?.id ?? null },
    })
    if (!made.ok) return made.words ? problem(made.words) : notDone()
    if (earlier && isEmpty) discard(api, earlier)
    own = { place, key, route, message: draft.operationKey, ...made.value }
    keepBegun(owner, own)
    if (!(await isSameAccount())) return notDone()
  }
  if (own.computerId !== null) {
    const trouble = await runs(api, own.computerId, own.key, person)
    if (trouble !== null) return problem(trouble)
    if (!(await isSameAccount())) return notDone()
  }

  if (route) rememberRoute(draftScope(person, own.threadId), route)
  const cloudModel: CloudModel = {
    route: model,
    effort,
    async keyProblem(commands) {
      const key = await ensureModelKey(commands, model)
      return key === 'ready' ? null : translate(keyProblem(key))
    },
    // From here on its own composer has the words, whatever becomes of them.
    arrived: () => keepBegun(owner, null),
  }
  const result = await sendInto(own.threadId, cloudModel)
  if (result.kind !== 'ok') return result
  if (HOST_CAN.thisComputer && !project) resetNewSessionPlace()
  return result
}

/** What the person has chosen, as far as it still holds; else what their account begins with. Or why there is none. */
async function chosenRoute(
  api: HostApi,
  person: string,
  incarnation: string,
  chosen: CloudRoute | null,
  earlier: CloudRoute | null,
) {
  const providers = await loadPlatformModelProviders(api, person, incarnation).catch(() => null)
  if (!providers || providers.failed) return 'cloud_key.check_failed'
  const same = earlier && validatePlatformRoute(earlier, providers.rows)
  if (same) return same
  const wanted = chosen?.model && chosen.model_provider ? chosen : providers.defaultRoute
  return validatePlatformRoute(wanted, providers.rows) ?? 'settings.choose_model'
}

/**
 * Whether it is still there and nobody has written anything in it: the person finds it in their sidebar too. Null when
 * nobody can tell.
 */
async function isUntouched(api: HostApi, person: string, { threadId }: Begun): Promise<boolean | null> {
  const scope = draftScope(person, threadId)
  const [listed] = await Promise.all([loadCloudThreadSummaries(api), flushDraft(scope)])
  const { text, items, next } = composerStore(scope).getState()
  if (!listed) return null
  const found = listed.find(({ id }) => id === threadId)
  return found !== undefined && !found.preview && isEmptyDraft({ text, items }) && isEmptyDraft(next)
}

/** Nobody has said anything there, and now nobody will. */
const discard = (api: HostApi, { threadId }: Begun) =>
  void askPlatform(api, 'DELETE', `/v1/threads/${encodePathSegment(threadId)}`)

/** The message has gone elsewhere. */
export async function dropCloudStart(api: HostApi, person: string, project: HomeProject | undefined): Promise<void> {
  const owner = begunFor(person, project)
  const own = readBegun(owner)
  if (!own) return
  keepBegun(owner, null)
  if (await isUntouched(api, person, own)) discard(api, own)
}

/** Starts the computer. Answers why it doesn't run, or null. */
async function runs(api: HostApi, computerId: string, key: OperationKey, accountId: string): Promise<string | null> {
  const stop = new AbortController()
  const actionProps = { children: translate('action.cancel'), onClick: () => stop.abort() }
  const notice = { timeout: 0, actionProps }
  const toast = pageToasts.add({ ...notice, title: translate('environment.starting_computer') })
  const started = await startCloudComputer(computerId, {
    ...{ operationKey: `${key}-start`, accountId, signal: stop.signal },
    onWaiting: ({ reason }) => void pageToasts.update(toast, { ...notice, title: translate(startWaitText(reason)) }),
  })
  pageToasts.close(toast)
  if (started.kind === 'cancelled') return translate('environment.restore_cancelled')
  if (started.kind === 'gave_up') return translate(startWaitText(started.reason, 'gave_up'))
  if (started.kind !== 'started') return translate('environment.start_failed')
  const loss = await workLossNotice(api, computerId, started, accountId)
  if (loss) pageToasts.add({ title: loss })
  return null
}
