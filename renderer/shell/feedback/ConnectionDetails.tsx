/*
 * Shows the recovery report in a folding section, with a button to copy it and, when the engine
 * can be asked, one to check again. Opening the section starts the probe; its answer goes into
 * recoveryReport, and the resulting text is both displayed and handed to the parent. While it is
 * folded the report is still built, only without what the engine would say.
 */
import { type ReactNode, useEffect, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { HostState } from '#core/records/hostState.ts'
import { copyText } from '#renderer/foundation/page/copyText.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { CollapsibleSection } from '#renderer/kit/layout/disclosure/Sections.tsx'
import styles from './feedback.module.css'
import { recoveryReport } from './recoveryReport.ts'
import { useRecoveryProbe } from './useRecoveryProbe.ts'

export interface ConnectionDetailsProps {
  state: HostState
  api: HostApi
  /** How the line to a shared conversation is doing. */
  relay?: string
  /**
   * Null and undefined mean the same here: the report then falls back to the version in the host's
   * update state.
   */
  appVersion?: string | null
  /** Hears each new report. */
  onReportChange?(report: string): void
}

/** Folded away: what works on the way to the agent and what doesn't, to be read or passed on. */
export function ConnectionDetails({
  state,
  api,
  relay,
  appVersion,
  onReportChange,
}: ConnectionDetailsProps): ReactNode {
  useLocale()
  const [isOpen, setOpen] = useState(false)
  // Null until something was copied, then whether it worked; the status line stays empty on null.
  const [isCopied, setCopied] = useState<boolean | null>(null)
  const { probe, askAgain } = useRecoveryProbe(api, state, isOpen)
  const report = recoveryReport(state, probe, relay, appVersion ?? undefined)
  // Runs after the first render too, so a parent gets the report before anyone unfolds the
  // section.
  useEffect(() => onReportChange?.(report), [report, onReportChange])

  // Folding or unfolding drops the word about the last copy.
  function open(next: boolean) {
    setOpen(next)
    setCopied(null)
  }
  function refresh() {
    setCopied(null)
    askAgain?.()
  }
  return (
    <div data-connection-details="" className={styles.details}>
      <CollapsibleSection title={translate('recovery.details')} open={isOpen} onOpenChange={open} flush>
        <pre data-diagnostic-preview="" className={styles.report}>
          {report}
        </pre>
        <div className={styles.foot}>
          <Button data-size="compact" onClick={() => setCopied(copyText(report))}>
            {translate('diagnostics.copy')}
          </Button>
          {askAgain && (
            <Button variant="ghost" data-size="compact" onClick={refresh}>
              {translate('recovery.check_again')}
            </Button>
          )}
          <span role="status">{isCopied !== null && translate(isCopied ? 'action.copied' : 'actions.not_done')}</span>
        </div>
      </CollapsibleSection>
    </div>
  )
}
