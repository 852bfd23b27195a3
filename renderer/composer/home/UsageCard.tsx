/*
 * Shows whether usage is reported and lets the person switch it off or on right there. Two things
 * decide whether the card appears: a kept preference, which remembers that it was touched or
 * closed, and the reporting state read from the host. A change goes to the host first, and the
 * switch follows the host's answer rather than the press. If no answer comes, the state is read
 * again.
 */
import { useCallback, useEffect, useId, useState } from 'react'
import type { UsageReportingState } from '#core/records/preferences.ts'
import { activeComposer } from '#renderer/foundation/kept/composer.ts'
import { usePref } from '#renderer/foundation/kept/usePref.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { openSettings } from '#renderer/foundation/routes/navigation.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { Switch } from '#renderer/kit/choice/Switch.tsx'
import { CloseIcon } from '#renderer/kit/icons/icons.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { SettingsSlot } from '#renderer/shell/slots.ts'
import styles from './home.module.css'

type Seen = 'new' | 'changed' | 'closed'
/**
 * `new` is not accepted as a stored value; it is the default that stands in when nothing valid is
 * stored.
 */
const isSeen = (text: string): text is Seen => text === 'changed' || text === 'closed'

/** What there is to say about a change beyond the switch itself. */
function remarkOn(wanted: boolean, answer: UsageReportingState | null): TextKey | null {
  // The checks go from worst to mildest. A missing answer has no `on` and so counts as not saved.
  // Switching off with an answer of `on: false` and `applied: 'later'` gives the remark about
  // later; with neither trouble nor delay there is none.
  if (answer?.on !== wanted) return 'settings.not_saved'
  if (answer.account === 'failed') return 'settings.row.telemetry.account_failed'
  return answer.applied === 'later' ? 'settings.row.telemetry.later' : null
}

/** Tells a newcomer that usage is reported, with the switch to end it. */
export function UsageCard() {
  const usage = useHost(({ api }) => api.usageReporting)
  const toasts = useToastManager()
  const [seen, setSeen] = usePref<Seen>('usage-card', isSeen, 'new')
  const [reporting, setReporting] = useState<UsageReportingState | null>(null)
  const [isSaving, setSaving] = useState(false)
  const lineId = useId()
  // Without the desktop, without the host's interface or once closed, the card is not wanted, and
  // then the state is not even read.
  const isWanted = HOST_CAN.desktop && usage !== undefined && seen !== 'closed'

  const read = useCallback(async () => {
    try {
      if (usage) setReporting(await usage.get())
    } catch {
      // What was known stays; without anything there is no card.
    }
  }, [usage])
  useEffect(() => {
    if (isWanted) void read()
  }, [isWanted, read])

  async function change(on: boolean) {
    // Must be marked before the answer arrives. An untouched card is shown only while reporting is
    // on, so switching it off would otherwise make the card vanish under the person's hand.
    setSeen('changed')
    setSaving(true)
    // A rejected call and a missing interface both end as null. `read` swallows its own errors, so
    // the saving flag is cleared in these cases too.
    const answer = (await usage?.set(on).catch(() => null)) ?? null
    if (answer) setReporting(answer)
    else await read()
    setSaving(false)
    const remark = remarkOn(on, answer)
    if (remark) toasts.add({ title: translateLive(remark) })
  }

  function close() {
    // The choice is kept as a preference. The button just pressed disappears with the card, so the
    // focus is given to the composer if one is active.
    setSeen('closed')
    activeComposer()?.focus()
  }

  // The card stays away until the state is known, and where the environment forces reporting off,
  // since the switch could change nothing there. If reporting was off from the start there is
  // nothing to tell, unless the person has used the switch here.
  if (!isWanted || !reporting || reporting.forcedOffByEnv || !(reporting.on || seen === 'changed')) return null
  return (
    <section className={styles.usage} aria-label={translate('settings.row.telemetry')} data-usage-card="">
      <p id={lineId}>{translate('usage_card.line')}</p>
      <span aria-hidden>{translate(reporting.on ? 'settings.on' : 'settings.off')}</span>
      <Switch
        tone="neutral"
        checked={reporting.on}
        // Not `disabled`, which would drop the focus.
        readOnly={isSaving}
        aria-disabled={isSaving || undefined}
        aria-labelledby={lineId}
        data-usage-switch=""
        onCheckedChange={(on) => void change(on)}
      />
      {isFilled(SettingsSlot) && (
        <Button variant="ghost" data-usage-settings="" onClick={() => openSettings('trust')}>
          {translate('nav.settings')}
        </Button>
      )}
      <IconButton
        label={translate('action.close')}
        icon={<CloseIcon size={14} />}
        data-usage-close=""
        onClick={close}
      />
    </section>
  )
}
