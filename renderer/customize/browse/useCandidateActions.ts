/** Installing and updating from a catalog, one at a time. */
import { useRef, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { notifyPluginsChanged } from '#renderer/apps/plugins/changes.ts'
import { type PluginFlowResult, turnOnPlugin, updatePlugin } from '#renderer/apps/plugins/flows.ts'
import { installMarketplaceCandidate } from '#renderer/apps/plugins/requests.ts'
import type { AppsResult } from '#renderer/apps/records/answers.ts'
import { installedContentHash, installedPluginName, installOutcome } from '#renderer/apps/records/plugins.ts'
import { sayEnd } from '#renderer/customize/plugins/review/sayEnd.ts'
import { useIsHere } from '#renderer/foundation/page/useIsHere.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { reportNotice } from '#renderer/shell/stores/notices.ts'
import type { MarketplaceCandidate } from './candidates.ts'
import type { Approval } from './NetworkApproval.tsx'

interface CandidateActionsNeeds {
  api: HostApi
  reload(): void
  onInstalled(plugin: string, result: PluginFlowResult, outcome: string | null): void
  onUpdated(plugin: string, result: PluginFlowResult): void
}

/**
 * All optional, so that both a failed answer from an install and the error of an update fit.
 */
type Failure = Partial<Pick<AppsResult, 'problem' | 'refused' | 'approvalHost'>>

export function useCandidateActions({ api, reload, onInstalled, onUpdated }: CandidateActionsNeeds) {
  const toasts = useToastManager()
  const [busy, setBusy] = useState<string | null>(null)
  const [approval, setApproval] = useState<Approval | null>(null)
  // The state changes only with the next render, so two quick clicks could both find it empty. The
  // ref is set at once and does the actual locking; the state is for showing which entry is busy.
  const isBusy = useRef(false)
  const isHere = useIsHere()

  /** Answers null when something else is still being done. */
  async function alone<Result>({ key }: MarketplaceCandidate, work: () => Promise<Result>): Promise<Result | null> {
    if (isBusy.current) return null
    isBusy.current = true
    setBusy(key)
    const result = await work()
    isBusy.current = false
    // Sent after a failed result too: an install may have gone through even though turning the
    // plugin on did not.
    notifyPluginsChanged()
    setBusy(null)
    return result
  }

  /** Whoever has gone on to something else hears of it, and is asked nothing. */
  function failed({ problem, refused, approvalHost }: Failure, retry: () => void) {
    // Nothing is reported or reloaded while the question is open; endApproval does the reload. By
    // now the lock is free again, so retry can run the whole action anew.
    if (approvalHost && isHere()) return setApproval({ host: approvalHost, retry })
    reportNotice(toasts, problem ?? translate('plugins.not_done'), refused)
    if (isHere()) reload()
  }

  async function install(entry: MarketplaceCandidate): Promise<void> {
    const { market, candidate } = entry
    const done = await alone(entry, async () => {
      // Installing and turning on share one turn of the lock, so no other action can come between
      // them.
      const answer = await installMarketplaceCandidate(api, market, candidate.name)
      // A refused install and an answer without a plugin name both give null here. Nothing is then
      // turned on, and the answer goes to failed below.
      const name = answer.ok ? installedPluginName(answer.body) : null
      return { answer, name, result: name && (await turnOnPlugin(api, name, installedContentHash(answer.body))) }
    })
    // Null means that another action held the lock and this one never began, so there is nothing
    // to report.
    if (!done) return
    const { answer, name, result } = done
    if (!name || !result) return failed(answer, () => void install(entry))
    // Once the person has left, the end is told by a toast alone, and the callbacks and the reload
    // of this view are skipped.
    if (!isHere()) return sayEnd(toasts, name, result, true)
    onInstalled(name, result, installOutcome(answer.body))
    reload()
  }

  async function update(entry: MarketplaceCandidate, plugin: string): Promise<void> {
    const result = await alone(entry, () => updatePlugin(api, plugin))
    if (!result) return
    // Unlike an install, the result itself carries the problem. The retry keeps the same entry and
    // plugin name.
    if (result.kind === 'error') return failed(result, () => void update(entry, plugin))
    if (!isHere()) return sayEnd(toasts, plugin, result)
    onUpdated(plugin, result)
    reload()
  }

  return {
    /** The key of the one that is being installed or updated. */
    busy,
    approval,
    install: (entry: MarketplaceCandidate) => void install(entry),
    update: (entry: MarketplaceCandidate, plugin: string) => void update(entry, plugin),
    /** The person has been asked about a host. */
    endApproval(problem: string | null) {
      // The question is closed whatever the outcome. A problem is reported first, and the lists
      // are read again either way, since failed left that out.
      setApproval(null)
      if (problem) reportNotice(toasts, problem, true)
      reload()
    },
  }
}

export type CandidateActions = ReturnType<typeof useCandidateActions>
