/*
 * Lets the person change what a repository's maintainer may spend per ticket and per day. The
 * outer component finds the present limit in the maintainer state and mounts the form only when
 * there is one. The form keeps its own copy as text, checks it on each render and sends it as
 * numbers. A failure is told in the dialog if it is still there, otherwise in a toast; success
 * closes the dialog and is told in a toast.
 */
import { type FormEvent, type ReactNode, useId, useRef, useState } from 'react'
import { setMaintainerLimit } from '#renderer/foundation/maintainer/client.ts'
import { maintainedById, useMaintainer } from '#renderer/foundation/maintainer/state.ts'
import { useIsHere } from '#renderer/foundation/page/useIsHere.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { formatDollars } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive, useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { TextField } from '#renderer/kit/field/TextField.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { areLimitsValid, limitRanges } from '#renderer/routines/repository/words.ts'
import { useVuzezName } from '#renderer/routines/useDestinations.ts'
import { setRoutinesAsk } from '#renderer/shell/stores/routines.ts'
import styles from './dialogs.module.css'

const close = () => setRoutinesAsk(null)

/**
 * If the limit goes away while the dialog is open, the form unmounts and what was typed goes with
 * it.
 */
export function SpendingLimitDialog({ repoId }: { repoId: string }): ReactNode {
  const limit = useMaintainer((state) => maintainedById(state, repoId)?.limit)
  return limit ? <Limits repoId={repoId} {...limit} /> : null
}

/**
 * The two amounts only seed the fields. A limit that changes later doesn't replace what is being
 * typed.
 */
interface LimitsProps {
  repoId: string
  perTicketUsd: number
  perDayUsd: number
}

function Limits({ repoId, perTicketUsd, perDayUsd }: LimitsProps) {
  useLocale()
  const api = useHost(({ api }) => api)
  const name = useVuzezName()
  const toasts = useToastManager()
  const isHere = useIsHere()
  // Kept as text, so that a half-typed amount isn't rewritten on the way: 2.5 starts as '2.5', and
  // deleting the 5 needn't turn it into a 2.
  const [ticket, setTicket] = useState(`${perTicketUsd}`)
  const [day, setDay] = useState(`${perDayUsd}`)
  const [busy, setBusy] = useState(false)
  const [problem, setProblem] = useState<string | null>(null)
  const field = useRef<HTMLInputElement>(null)
  const formId = useId()
  const hintId = useId()
  // An emptied field is judged as 0, since `Number('')` is 0. The result drives the button, the
  // hint and the guard in `save` alike.
  const isValid = areLimitsValid(Number(ticket), Number(day))

  async function save(event: FormEvent) {
    event.preventDefault()
    // The form has `noValidate`, so the browser doesn't stop bad amounts; this does. It also
    // ignores a second submit while the first is under way.
    if (!isValid || busy) return
    setBusy(true)
    setProblem(null)
    // Fixed before the wait, so the toast names the amounts that were sent.
    const limit = { perTicketUsd: Number(ticket), perDayUsd: Number(day) }
    const ended = await setMaintainerLimit(api, repoId, limit)
    // Null means saved, and anything else is the text of the failure. Only the failure shown in
    // the dialog turns `busy` off, which makes the fields editable and the button ready for
    // another try.
    if (ended !== null) {
      if (!isHere()) return void toasts.add({ title: ended })
      setBusy(false)
      return setProblem(ended)
    }
    // Without the check, a dialog closed during the wait could take another one down with it,
    // because `close` clears the ask they share.
    if (isHere()) close()
    const saved = { ticket: formatDollars(limit.perTicketUsd), day: formatDollars(limit.perDayUsd) }
    toasts.add({ title: translateLive('maintainer.limit_saved', saved) })
  }

  // `as const` keeps 'number' and 'decimal' as literal types; as plain strings they wouldn't fit
  // props that allow only certain words. While saving, the fields are read-only and not disabled,
  // so they can keep the focus.
  const common = { type: 'number', inputMode: 'decimal', readOnly: busy } as const
  return (
    <ModalDialog
      open
      onOpenChange={(open) => open || close()}
      title={translate('maintainer.limit_title')}
      description={translate('maintainer.limit_line', { name })}
      closeLabel={translate('action.close')}
      initialFocus={field}
      actions={
        <>
          <Button variant="ghost" onClick={close}>
            {translate('action.cancel')}
          </Button>
          <Button
            type="submit"
            form={formId}
            variant="primary"
            loading={busy}
            disabled={!isValid}
            aria-describedby={isValid ? undefined : hintId}
            data-limit-save=""
          >
            {translate('maintainer.limit_save')}
          </Button>
        </>
      }
    >
      {/* The hint below says what can't be. */}
      <form id={formId} noValidate className={styles.form} onSubmit={(event) => void save(event)} data-limit-form="">
        <div className={styles.pair}>
          <TextField
            {...common}
            {...limitRanges.ticket}
            ref={field}
            label={translate('maintainer.limit_ticket')}
            value={ticket}
            onValueChange={setTicket}
            data-limit-ticket=""
          />
          <TextField
            {...common}
            {...limitRanges.day}
            label={translate('maintainer.limit_day')}
            value={day}
            onValueChange={setDay}
            data-limit-day=""
          />
        </div>
        {!isValid && (
          <p id={hintId} className={styles.hint}>
            {translate('maintainer.limit_rule')}
          </p>
        )}
        {problem && (
          <p role="alert" className={styles.problem}>
            {problem}
          </p>
        )}
      </form>
    </ModalDialog>
  )
}
