/** Where a person reports a problem, or says what they would like. The palette store holds who asks for it. */
import { type ReactNode, useRef, useState } from 'react'
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import { hasSupport } from '#core/support.ts'
import { composerStore, draftScope, rewritten, written } from '#renderer/foundation/kept/drafts.ts'
import { copyText } from '#renderer/foundation/page/copyText.ts'
import { useAppInfo } from '#renderer/foundation/page/useAppInfo.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive, useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { SegmentedControl } from '#renderer/kit/button/SegmentedControl.tsx'
import { Checkbox } from '#renderer/kit/choice/Checkbox.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { TextArea } from '#renderer/kit/field/TextArea.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { setPaletteOverlay, usePaletteOverlay } from '#renderer/shell/stores/palette.ts'
import { ConnectionDetails } from './ConnectionDetails.tsx'
import styles from './feedback.module.css'
import { type FeedbackCategory, feedbackCategories, feedbackMailto, feedbackText } from './feedbackReport.ts'
import { recoveryReport } from './recoveryReport.ts'

/**
 * Limits what can be typed. A letter may still be cut shorter, because feedbackMailto measures the
 * encoded link: 4000 times "ü" at six characters each would be 24000, against a limit of 4096.
 */
const longest = 4000

/** By its draft: a report that was handed over. It may not have arrived, so this window still knows it, but no later one. */
const handedOver = createStore<Record<string, string | undefined>>(() => ({}))

export function FeedbackHost(): ReactNode {
  const request = usePaletteOverlay(({ feedback }) => feedback)
  if (!request) return null
  // A category that isn't in the list is treated as a problem.
  const category = feedbackCategories.find((one) => one === request.category) ?? 'problem'
  // The nonce as key gives a new request a fresh dialog, so a choice or failure from the last one
  // doesn't carry over.
  return <FeedbackDialog key={request.nonce} first={category} />
}

function FeedbackDialog({ first }: { first: FeedbackCategory }) {
  useLocale()
  const { state, api } = useHost()
  const toasts = useToastManager()
  const field = useRef<HTMLTextAreaElement>(null)
  // Kept apart from the request in the store: closing first turns this false, and the request is
  // cleared only once the closing has completed. Clearing it at once would unmount the dialog in
  // the middle.
  const [isOpen, setOpen] = useState(true)
  const [category, setCategory] = useState(first)
  // Who looks something up writes on, and a problem may end the window before it is told.
  const scope = draftScope(state.account.person?.id ?? null, 'feedback')
  const draft = composerStore(scope)
  const typed = useStore(draft, (now) => written(now).text)
  // A handed-over report wins over the draft, which finish empties. After a reload handedOver
  // starts empty, so then the draft alone counts.
  const description = useStore(handedOver, (all) => all[scope]) ?? typed
  /** Null until the person has chosen: then a problem comes with them. */
  const [wantsDiagnostics, setWantsDiagnostics] = useState<boolean | null>(null)
  const [hasFailed, setFailed] = useState(false)
  // An empty version counts as none, hence || and not ??.
  const version = useAppInfo(api)?.version || state.update?.current
  // Starts without any answer from the engine. ConnectionDetails below then replaces it through
  // onReportChange, so what is sent matches what that section shows.
  const [report, setReport] = useState(() => recoveryReport(state, null, undefined, version))
  // Follows the category until the checkbox is used. Opened as an idea it is off, and switching to
  // a problem turns it on; once unticked by hand, it stays off for problems too.
  const includes = wantsDiagnostics ?? category === 'problem'

  function write(text: string) {
    // Has to go first: while an entry stands for this scope it hides the draft, and the field
    // would go on showing the old text whatever is typed.
    handedOver.setState({ [scope]: undefined })
    draft.setState((now) => rewritten(now, { text }))
    setFailed(false)
  }

  // Hands the report over by mail link or by clipboard. Each failure returns before the draft is
  // touched, so the dialog stays open with the text and an error at the field.
  async function finish() {
    // Trimmed only for the outgoing text; what is remembered below keeps its spaces. With
    // diagnostics null the body ends after the client line.
    const feedback = { category, description: description.trim(), version, diagnostics: includes ? report : null }
    if (hasSupport) {
      // A rejected call is treated like an answer of false. Success means only that the link was
      // opened, not that a letter was sent.
      if (!(await api.openExternal(feedbackMailto(feedback)).catch(() => false))) return setFailed(true)
    } else {
      if (!copyText(feedbackText(feedback))) return setFailed(true)
      toasts.add({ title: translateLive('settings.feedback.copied') })
    }
    // Remembered before the draft is emptied, so the field has this text to show when the draft's
    // becomes empty. Reopening the dialog in the same window brings it back.
    handedOver.setState({ [scope]: description })
    draft.setState((now) => rewritten(now, { text: '' }))
    setOpen(false)
  }

  return (
    <ModalDialog
      open={isOpen}
      onOpenChange={setOpen}
      onOpenChangeComplete={(open) => open || setPaletteOverlay({ feedback: null })}
      title={translate(category === 'problem' ? 'actions.report_bug' : 'settings.feedback.title')}
      description={translate('settings.feedback.description')}
      closeLabel={translate('action.close')}
      initialFocus={field}
      actions={
        <>
          <Button onClick={() => setOpen(false)}>{translate('action.cancel')}</Button>
          <Button
            variant="primary"
            data-settings-feedback-submit={hasSupport ? 'mailto' : 'copy'}
            onClick={() => void finish()}
          >
            {translate(hasSupport ? 'settings.feedback.open_email' : 'settings.feedback.copy')}
          </Button>
        </>
      }
    >
      <div className={styles.form}>
        <Notice announce={false}>
          {translate(hasSupport ? 'settings.feedback.signed_out_note' : 'settings.feedback.copy_note')}
        </Notice>
        <SegmentedControl<FeedbackCategory>
          aria-label={translate('settings.feedback.category')}
          value={category}
          onValueChange={(next) => {
            // The error told of the last attempt, so changing the category clears it, as typing
            // does.
            setCategory(next)
            setFailed(false)
          }}
          options={feedbackCategories.map((value) => ({
            value,
            label: translate(`settings.feedback.category.${value}`),
          }))}
        />
        <TextArea
          ref={field}
          label={translate('settings.feedback.details')}
          placeholder={translate('settings.feedback.details.placeholder')}
          rows={5}
          maxRows={10}
          maxLength={longest}
          value={description}
          onValueChange={write}
          error={hasFailed && translate(hasSupport ? 'settings.feedback.failed' : 'actions.not_done')}
        />
        <Checkbox
          label={translate('settings.feedback.include_diagnostics')}
          description={translate('settings.feedback.include_diagnostics_hint')}
          checked={includes}
          onCheckedChange={setWantsDiagnostics}
        />
        <ConnectionDetails {...{ state, api }} appVersion={version} onReportChange={setReport} />
      </div>
    </ModalDialog>
  )
}
