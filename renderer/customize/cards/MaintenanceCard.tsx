/** A folder that couldn’t be made ready for work. */
import { type ReactNode, useState } from 'react'
import { hasEnvironmentsSheet, openEnvironmentsSheet } from '#renderer/shell/stores/environmentsSheet.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { TerminalIcon } from '#renderer/kit/icons/icons.ts'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import type { MaintenanceCard as Card } from '#renderer/transcript/cardRecords/cards.ts'
import { CardFrame } from './CardFrame.tsx'
import styles from './cards.module.css'

/**
 * Puts together whatever the record knows of the failure and leaves out what is empty. The card
 * repairs nothing itself: its buttons open the sheet of environments or unfold the output.
 */
export function MaintenanceCard({ card }: { card: Card }): ReactNode {
  useLocale()
  const { kind, environmentName, summary, command, exitCode, output, missingTools, staleLockfiles } = card
  // The output starts folded, so a long log doesn't push the rest of the conversation away.
  const [isOpen, setOpen] = useState(false)
  // A folder without a name gets a wording of its own, not a gap in the sentence. The result
  // serves as both label and source line.
  const name = environmentName
    ? translate('vuzez_card.maintenance', { name: environmentName })
    : translate('vuzez_card.maintenance_unnamed')
  // An empty list gives `false` in place of a line, and React draws nothing for that. Each line
  // that remains is its own key.
  const lists = [
    missingTools.length > 0 && translate('vuzez_card.missing_tools', { list: missingTools.join(', ') }),
    staleLockfiles.length > 0 && translate('vuzez_card.stale_locks', { list: staleLockfiles.join(', ') }),
  ]
  // The exit code is compared with `undefined` and not tested for truth, so a code of 0 would show
  // too. The button for the output appears only if there is some, and the one for environments
  // only if their sheet is there.
  return (
    <CardFrame
      {...{ kind, name }}
      source={
        <>
          <TerminalIcon size={16} />
          {name}
          {exitCode !== undefined && <span>{translate('vuzez_card.exit_code', { code: `${exitCode}` })}</span>}
        </>
      }
    >
      <StatusLine state="needs-you" word={translate('overview.attention')} />
      {summary && <p>{summary}</p>}
      {command && <code>{command}</code>}
      {lists.map((line) => line && <p key={line}>{line}</p>)}
      {isOpen && (
        <pre className={styles.text} data-maintenance-output="">
          {output}
        </pre>
      )}
      <div className={styles.actions}>
        {hasEnvironmentsSheet() && (
          <Button onClick={() => openEnvironmentsSheet()} data-vuzez-card-env="">
            {translate('environments.action.open')}
          </Button>
        )}
        {output && (
          <Button
            variant="ghost"
            aria-expanded={isOpen}
            onClick={() => setOpen(!isOpen)}
            data-maintenance-output-toggle=""
          >
            {translate(isOpen ? 'vuzez_card.hide_output' : 'vuzez_card.view_output')}
          </Button>
        )}
      </div>
    </CardFrame>
  )
}
