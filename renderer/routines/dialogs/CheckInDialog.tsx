/** Sends a message of the person's later. */
import { type FormEvent, type ReactNode, use, useId, useReducer, useRef, useState } from 'react'
import { longestInstructions } from '#core/engine/automations.ts'
import { useIsHere } from '#renderer/foundation/page/useIsHere.ts'
import { createCheckIn } from '#renderer/foundation/schedule/client.ts'
import { AppContext, useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { useThreadSummaries } from '#renderer/foundation/state/summaries/summaries.ts'
import { useKeptText } from '#renderer/foundation/state/useKeptText.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive, useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { TextArea } from '#renderer/kit/field/TextArea.tsx'
import { TextField } from '#renderer/kit/field/TextField.tsx'
import { Select } from '#renderer/kit/pickers/select/Select.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { useDestinationText, useVuzezName } from '#renderer/routines/useDestinations.ts'
import { useSameRequest } from '#renderer/foundation/state/useSameRequest.ts'
import { setRoutinesAsk } from '#renderer/shell/stores/routines.ts'
import { useListClock } from '#renderer/sidebar/list/useListClock.ts'
import styles from './dialogs.module.css'
import { fireTime, localInputTime, type Soon, soonChoices } from './fireTime.ts'

/**
 * One hour, 60 × 60 × 1000 milliseconds. The custom time starts two of these ahead, so a dialog
 * opened at 14:10 proposes 16:10.
 */
const hourMs = 3_600_000

/**
 * The choice is kept as a kind, not as a conversation id. `save` turns it into an id at the last
 * moment: 'home' through `ensureHome`, 'here' through the id that `useWhere` holds on to.
 */
type Where = 'home' | 'here'

/** The conversations that can take it: the one it is set from, and the Vuzez's own where that is of this folder. */
function useWhere(threadId: string | null) {
  const activeId = useApp(({ activeId }) => activeId)
  const homeId = useApp(({ homeId }) => homeId)
  const homeFits = useApp(({ homeFits }) => homeFits)
  // Another one may open behind the dialog.
  const [id] = useState(threadId ?? activeId)
  // Undefined when `id` is null or the app's own list doesn't have it. The summaries' `rows` are
  // then asked instead, in `isHere`.
  const row = useApp(({ conversations }) => conversations.find((one) => one.id === id))
  const { rows } = useThreadSummaries(
    useHost(({ api }) => api),
    false,
  )
  const destinationText = useDestinationText()
  const name = useVuzezName()
  // The home conversation is left out here because it has an option of its own, and offering it
  // twice would give two names to one place. A listed conversation counts unless it has a `group`;
  // an unlisted one counts only if the summaries know its id.
  const isHere = id !== null && id !== homeId && (row ? !row.group : rows.has(id))
  const options: { value: Where; label: string }[] = []
  // Home is pushed first on purpose to be noted: the dialog falls back to `options[0]`, so that is
  // home whenever it fits. Both tests can fail, and the empty list then makes the dialog show its
  // hint in place of the picker.
  if (homeFits) options.push({ value: 'home', label: translate('routines.where.home', { name }) })
  if (isHere) {
    // "This" is only true of a conversation that is still the open one. If another has opened
    // since, an untitled one gets its name from `destinationText` like the rest.
    const isUntitled = !row?.title && id === activeId
    options.push({ value: 'here', label: isUntitled ? translate('routines.where.this') : destinationText(id) })
  }
  // The id goes back along with the options, so that `save` sends to the very conversation the
  // options were built for, whatever is open by then.
  return { id, options }
}

/** `threadId` is null when it is set from no conversation: then the one that is open by now counts. */
export function CheckInDialog({ threadId }: { threadId: string | null }): ReactNode {
  useLocale()
  // The store itself is taken, not a selected value: `save` calls `getState()` on it when the form
  // is sent, and so doesn't depend on what the last render saw.
  const app = use(AppContext)!
  const api = useHost(({ api }) => api)
  const toasts = useToastManager()
  const isHere = useIsHere()
  const name = useVuzezName()
  const formId = useId()
  const hintId = useId()
  const field = useRef<HTMLTextAreaElement>(null)

  const { id, options } = useWhere(threadId)
  // One key for both the kept text and the prepared request, so each conversation has its own
  // pair. Without a conversation it is 'check-in ' with nothing after it.
  const place = `check-in ${id ?? ''}`
  const suggested = translate('routines.check_in_default')
  const message = useKeptText(place, suggested)
  const request = useSameRequest(place)
  const [soon, setSoon] = useState<Soon>('1h')
  // Worked out once, on the first render. Later renders must not move it, or they would overwrite
  // the time being typed.
  const [custom, setCustom] = useState(() => localInputTime(Date.now() + 2 * hourMs))
  // Null until the person picks, which lets the default follow the options as they change.
  const [chosen, setWhere] = useState<Where | null>(null)
  const [busy, setBusy] = useState(false)
  const [problem, setProblem] = useState<string | null>(null)

  // The time that was chosen may pass while the dialog is open.
  useListClock()
  // The count itself is never read. Raising it only forces a render, so that `isReady` is worked
  // out again against the present time.
  const [, lookAgain] = useReducer((looks: number) => looks + 1, 0)

  // With nothing chosen, [home, here] gives 'here', [home] gives 'home' and [] gives undefined. A
  // choice whose option has gone falls back to the first one left, so the picker can't hold a
  // value it doesn't list.
  const where = options.find(({ value }) => value === (chosen ?? 'here'))?.value ?? options[0]?.value
  const text = message.text.trim()
  // True only as of this render: a time that was still good here can have passed when the form is
  // sent.
  const isReady = text !== '' && where !== undefined && fireTime(soon, custom) !== null

  async function save(event: FormEvent) {
    event.preventDefault()
    // Asked again at the press, because `isReady` may be older than the time it judged. When this
    // gives null, nothing is sent and the new render disables the button.
    const at = fireTime(soon, custom)
    if (!isReady || busy || !at) return lookAgain()
    setBusy(true)
    setProblem(null)
    // This can end in null, in which case the request is skipped and `ended` keeps the general
    // failure text set below.
    const thread = where === 'home' ? await app.getState().ensureHome() : id
    const failed = translate('actions.not_done')
    // Null means success, and any string means failure. An empty string is a failure without words
    // of its own, which is why `ended || failed` is used further down.
    let ended: string | null = failed
    if (thread !== null) {
      // Tests the time in a request body, which is an ISO string there and not a `Date`. The
      // parameter hides the outer `at`.
      const isAhead = ({ at }: { at: string }) => Date.parse(at) > Date.now()
      // The list that identifies the request holds the choice, such as '1h', and not the moment
      // reckoned from it, which would differ at each press. What is sent below is `body.at`, not
      // `at`, so that body and key stay together.
      const { body, key } = request.prepare([text, soon, custom, thread], () => ({ at: at.toISOString() }), isAhead)
      ended = await createCheckIn(api, { message: text, at: new Date(body.at), threadId: thread }, key)
    }
    setBusy(false)
    if (ended !== null) {
      // Whoever has closed the dialog meanwhile finds their words in it again.
      return isHere() ? setProblem(ended || failed) : void toasts.add({ title: ended || failed })
    }
    // Reached only after success. A failure returns above, before either `finish`, so the text and
    // the request are still there for another try.
    message.finish(message.text)
    request.finish()
    // The routines' dialogs share one ask. Clearing it after this dialog has gone could close
    // another one that has been opened since.
    if (isHere()) setRoutinesAsk(null)
    toasts.add({ title: translateLive('routines.check_in_set') })
  }

  // Cancelling empties the kept text before it closes. Closing by other means goes through
  // `onOpenChange`, which leaves the text as it is.
  function cancel() {
    message.write('')
    setRoutinesAsk(null)
  }

  // The cast holds because the picker's values come straight from `soonChoices`.
  const selectSoon = (value: string) => setSoon(value as Soon)
  return (
    <ModalDialog
      open
      onOpenChange={(open) => open || setRoutinesAsk(null)}
      title={translate('routines.check_in_title')}
      description={translate('routines.check_in_line', { name })}
      closeLabel={translate('action.close')}
      initialFocus={field}
      actions={
        <>
          <Button variant="ghost" onClick={cancel}>
            {translate('action.cancel')}
          </Button>
          <Button
            type="submit"
            form={formId}
            variant="primary"
            loading={busy}
            disabled={!isReady}
            aria-describedby={options.length === 0 ? hintId : undefined}
            data-check-in-save=""
          >
            {translate('routines.check_in_save')}
          </Button>
        </>
      }
    >
      <form id={formId} className={styles.form} onSubmit={(event) => void save(event)} data-check-in-form="">
        <TextArea
          ref={field}
          label={translate('routines.field.about')}
          rows={3}
          maxLength={longestInstructions}
          // Whoever types at once has something else in mind.
          onFocus={({ currentTarget }) => message.text === suggested && currentTarget.select()}
          readOnly={busy}
          value={message.text}
          onValueChange={message.write}
          data-check-in-message=""
        />
        <div className={styles.pair}>
          <Labelled label={translate('routines.field.when')}>
            <Select
              label={translate('routines.field.when')}
              value={soon}
              options={soonChoices.map((value) => ({ value, label: translate(`routines.soon.${value}`) }))}
              onValueChange={selectSoon}
            />
          </Labelled>
          {soon === 'custom' && (
            <TextField
              label={translate('routines.field.at')}
              type="datetime-local"
              value={custom}
              onValueChange={setCustom}
              data-check-in-at=""
            />
          )}
        </div>
        {options.length > 0 ? (
          <Labelled label={translate('routines.field.where')}>
            <Select
              label={translate('routines.field.where')}
              value={where}
              options={options}
              onValueChange={(value) => setWhere(value as Where)}
            />
          </Labelled>
        ) : (
          <p id={hintId} className={styles.hint} data-check-in-needs-session="">
            {translate('routines.check_in_needs_session')}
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

/** The control says its name itself. */
const Labelled = ({ label, children }: { label: string; children: ReactNode }) => (
  <div className={styles.labelled}>
    <span aria-hidden>{label}</span>
    {children}
  </div>
)
