/** What the person does to finish the work. One step at a time; how it ended stays until the next one. */
import { useContext, useRef, useState } from 'react'
import { AppContext, HostContext, useHost } from '#renderer/foundation/state/contexts.ts'
import { ownerOf } from '#renderer/foundation/state/polled/usePolledEngineResource.ts'
import { threadSummaries } from '#renderer/foundation/state/summaries/summaries.ts'
import { leaveWorktree } from '#renderer/foundation/threadActions/worktrees.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import { placeName } from '#renderer/foundation/workspace/head.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { useFeedback } from '#renderer/review/feedback/sendFeedback.ts'
import { finishArchive } from '#renderer/review/integrateActions/archive.ts'
import { conflictPrompt } from '#renderer/review/integrateActions/conflictPrompt.ts'
import { done, type IntegrateOutcome, problem, type Site } from '#renderer/review/integrateActions/site.ts'
import type { IntegratePanelData } from './data.ts'
import type { Home } from './useHome.ts'

export type StepKind =
  'commit' | 'commit_push' | 'commit_push_pr' | 'push' | 'pr' | 'merge' | 'bring_back' | 'run' | 'archive'

/** `seen` is what the person has been shown: a script or a commit that has come since is another one. */
export type OpenStep = { kind: StepKind; seen: IntegratePanelData }

/** A dialog that says by itself what came before it. */
const keepsOutcome: readonly StepKind[] = ['push', 'run', 'archive']

export interface Busy {
  isBusy: boolean
  setBusy(isBusy: boolean): void
}

export type Steps = ReturnType<typeof useSteps>

export function useSteps(
  { threadId, storeId, data, folder, traffic, refresh, onJobsChanged }: Home,
  { isBusy, setBusy }: Busy,
) {
  const api = useHost(({ api }) => api)
  const workspace = useHost(({ state }) => state.workspace) ?? ''
  const app = useContext(AppContext)!
  const feedback = useFeedback()
  const [open, setOpen] = useState<OpenStep | null>(null)
  const [outcome, setOutcome] = useState<IntegrateOutcome | null>(null)
  const [isSending, setSending] = useState(false)
  /** The work has arrived, and its folder could go. */
  const [isOver, setOver] = useState(false)
  const isActing = useRef(false)
  const { toaster } = useToastManager()
  const host = useContext(HostContext)!
  const [owner] = useState(() => ownerOf(host.getState().state))
  /** Also while another pane is in front of this one. */
  const isHere = () => app.getState().readThread === threadId && ownerOf(host.getState().state) === owner

  /** Whether the person has left since. Who is back from another conversation has another panel, which knows nothing of this. */
  function watchLeaving(): () => boolean {
    let hasLeft = false
    const stop = app.subscribe(() => void (hasLeft ||= !isHere()))
    return () => {
      stop()
      return hasLeft || !isHere()
    }
  }

  async function run(step: () => Promise<IntegrateOutcome | null>) {
    if (isActing.current) return
    isActing.current = true
    setBusy(true)
    setOutcome(null)
    const hasLeft = watchLeaving()
    const ended = await step().catch((error) => {
      console.warn('[ridavuz] a step ended without an answer', error)
      return problem(translate('integrate.uncertain'))
    })
    // The next step is about what there is by now.
    const now = isHere() ? await refresh({ looksUp: true }) : null
    isActing.current = false
    if (hasLeft()) {
      if (ended?.tone === 'problem') toaster.error(ended.text)
      return
    }
    setOutcome(ended)
    setOpen((old) => (ended?.tone === 'done' ? null : old && { ...old, seen: now ?? old.seen }))
    setBusy(false)
    onJobsChanged()
    void app.getState().refreshChanges()
  }

  /** The conversation is in the archive. `gone`: its folder, if that went too. */
  async function leave(gone: string | null) {
    if (isHere()) app.getState().startNew()
    if (gone !== null) await leaveWorktree(api, gone)
    await Promise.all([app.getState().refresh(), threadSummaries(api).reload()])
  }

  return {
    ...{ open, outcome, isBusy, isSending, isOver, canAsk: feedback !== null },
    start(kind: StepKind) {
      if (!data || isBusy) return
      if (!keepsOutcome.includes(kind)) setOutcome(null)
      setOpen({ kind, seen: data })
      // Its checks may have ended long ago.
      if (kind === 'merge') void refresh({ looksUp: true })
    },
    close: () => setOpen(null),
    keepFolder: () => setOver(false),
    offerArchive: () => setOver(true),
    /** `seen`: what the step is about. */
    act: (seen: IntegratePanelData, step: (site: Site) => Promise<IntegrateOutcome | null>) =>
      run(async () => {
        const { tree, repository, parentBranch, status } = seen
        const scope = { threadId, workspace, scoped: true }
        const place = { tree, repository, parentBranch, status, branch: placeName(status) }
        return step({ api, threadId, storeId, scope, isHere, ...place })
      }),
    leave,
    recover: () =>
      run(async () => {
        const left = await finishArchive({ api, threadId, storeId, isHere }, traffic.leftFolder)
        if (!left) await leave(folder)
        return left
      }),
    async askAgent() {
      const conflict = outcome?.conflict
      if (!conflict || !feedback || isSending || isBusy) return
      setSending(true)
      const hasLeft = watchLeaving()
      const sent = await feedback.send(conflictPrompt(conflict), newOperationKey())
      if (hasLeft()) {
        if (!sent.ok && sent.message) toaster.error(sent.message)
        return
      }
      setSending(false)
      if (!sent.ok) return setOutcome({ ...problem(sent.message ?? translate('outcome.not_sent')), conflict })
      const { name } = app.getState().vuzez
      setOpen(null)
      setOutcome(done(translate('integrate.conflict_sent', { name, branch: conflict.branch })))
    },
  }
}
