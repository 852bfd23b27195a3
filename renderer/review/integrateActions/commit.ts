/** From the changes in a folder to a pull request: each step binds the next one to the commit that it has made. */
import type { GitStatus } from '#core/engine/git.ts'
import type { NewPullRequest } from '#core/pullRequests/queries.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { EngineResult } from '#renderer/foundation/workspace/engineCall.ts'
import { pushGit } from '#renderer/foundation/workspace/git.ts'
import { commitStaged, stageAllAndCommit } from '#renderer/foundation/workspace/gitSummary.ts'
import { createPullRequest } from './codeHost.ts'
import { done, type IntegrateOutcome, integrateErrorText, problem, type Site, saidBy } from './site.ts'
import { tellOfPullRequest } from './tell.ts'

export interface WantedCommit {
  message: string
  /** Takes everything along, staged or not. */
  all: boolean
  /** It is made: its words aren't needed any more, whatever becomes of the steps after it. */
  onMade(): void
}

export interface WantedPull extends Omit<NewPullRequest, 'head'> {
  /** It is there: nobody needs the words that it was made of. */
  onOpened(): void
}

async function make({ api, threadId, status }: Site, { message, all, onMade }: WantedCommit) {
  const told = await (all ? stageAllAndCommit : commitStaged)(api, threadId, message.trim(), status)
  if (told.ok) onMade()
  return told
}

/** To the branch of the same name, if it still ends where the person has seen it end. */
const send = ({ api, scope }: Site, status: GitStatus): Promise<EngineResult<GitStatus>> =>
  pushGit(api, scope, status, null, true)

export async function commit(site: Site, wanted: WantedCommit): Promise<IntegrateOutcome> {
  const made = await make(site, wanted)
  return made.ok ? done(translate('integrate.committed', { branch: site.branch })) : problem(integrateErrorText(made))
}

export async function push(site: Site): Promise<IntegrateOutcome> {
  const sent = await send(site, site.status)
  return sent.ok ? done(translate('integrate.pushed', { branch: site.branch })) : problem(integrateErrorText(sent))
}

export async function commitAndPush(site: Site, wanted: WantedCommit): Promise<IntegrateOutcome | null> {
  const { branch, isHere } = site
  const made = await make(site, wanted)
  if (!made.ok) return problem(integrateErrorText(made))
  if (!isHere()) return null
  const sent = await send(site, made.value)
  return sent.ok
    ? done(translate('integrate.commit_pushed', { branch }))
    : problem(translate('integrate.commit_push_partial', { branch, error: integrateErrorText(sent) }))
}

export async function openPull(site: Site, wanted: WantedPull): Promise<IntegrateOutcome | null> {
  const sent = await send(site, site.status)
  if (!sent.ok) return problem(integrateErrorText(sent))
  return site.isHere() ? create(site, wanted) : null
}

export async function commitAndOpenPull(
  site: Site,
  wanted: WantedCommit,
  pull: WantedPull,
): Promise<IntegrateOutcome | null> {
  const { branch } = site
  const pushed = await commitAndPush(site, wanted)
  if (pushed?.tone !== 'done') return pushed
  if (!site.isHere()) return null
  const opened = await create(site, pull)
  if (opened?.tone !== 'problem') return opened
  const { text: error, detail } = opened
  return problem(translate('integrate.commit_pr_partial', { branch, error }), detail)
}

async function create(site: Site, { title, body, onOpened, ...wanted }: WantedPull): Promise<IntegrateOutcome | null> {
  const { branch } = site
  const words = { title: title.trim(), body: body.trim() || translate('integrate.pr_body', { branch }) }
  const told = await createPullRequest(site, { head: branch, ...words, ...wanted })
  if (!told || 'tone' in told) return told
  onOpened()
  void tellOfPullRequest(site)
  return done(translate('integrate.pr_created'), saidBy(told.output)?.slice(-400) ?? null)
}
