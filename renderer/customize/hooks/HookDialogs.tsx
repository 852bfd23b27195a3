/** Writes one hook of the folder's file, or takes it out. Both work on the file as it was when they opened. */
import { type FormEvent, type ReactNode, useId, useRef, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { humanizeIdentifier } from '#renderer/apps/records/identifier.ts'
import { RemovalDialog } from '#renderer/customize/shared/RemovalDialog.tsx'
import { finishAll, useKeptText } from '#renderer/foundation/state/useKeptText.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { TextField } from '#renderer/kit/field/TextField.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { Select } from '#renderer/kit/pickers/select/Select.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import type { HookChange } from './changeHooksText.ts'
import styles from './hooks.module.css'
import { HOOK_EVENTS, type HookEntry, type HookForm, USUAL_EVENT } from './hooksFile.ts'
import { type HooksFileModel, saveHook } from './useHooks.ts'

interface HookDialogProps {
  api: HostApi
  file: HooksFileModel
  onClose(): void
  onSaved(): void
}

/**
 * The saving that both dialogs share: one attempt at a time, and a failed one leaves the dialog
 * open with the problem shown.
 */
function useSaving({ api, file, onClose, onSaved }: HookDialogProps) {
  const toasts = useToastManager()
  const [isSaving, setSaving] = useState(false)
  const [hasFailed, setFailed] = useState(false)

  async function save(change: HookChange, onDone = () => {}) {
    // A second submit while the first is under way would write the same change again, and a new
    // hook would then be added twice.
    if (isSaving) return
    setSaving(true)
    setFailed(false)
    const isSaved = await saveHook(api, file, change)
    setSaving(false)
    setFailed(!isSaved)
    if (!isSaved) return
    // Runs only after success, so a failed save leaves the kept texts unfinished. The dialog
    // closes before onSaved, which lets the page read the file again with no dialog open.
    onDone()
    toasts.add({ title: translateLive('hooks.saved') })
    onClose()
    onSaved()
  }

  const problem = hasFailed && <Notice tone="error">{translate('hooks.save_failed')}</Notice>
  return { isSaving, save, problem }
}

const empty: HookForm = { name: '', event: USUAL_EVENT, matcher: '', command: '' }

/**
 * With an entry it changes that hook, with null it starts from the empty form and adds one. The
 * three texts go through useKeptText, while the event is plain state and starts anew with each
 * opening.
 */
export function HookDialog({ entry, ...props }: HookDialogProps & { entry: HookEntry | null }): ReactNode {
  const { isSaving, save, problem } = useSaving(props)
  const first = entry ?? empty
  const [event, setEvent] = useState(first.event)
  // Names the kept texts by what the hook was at the opening, not by what is typed, so the key
  // stays the same during typing. JSON keeps the parts apart: ["a b","c"] and ["a","b c"] would be
  // alike if merely joined by spaces.
  const place = `hook ${JSON.stringify([props.file.folder, first.event, first.command])}`
  const texts = {
    name: useKeptText(`${place} name`, first.name),
    matcher: useKeptText(`${place} matcher`, first.matcher),
    command: useKeptText(`${place} command`, first.command),
  }
  const form: HookForm = {
    event,
    name: texts.name.text,
    matcher: texts.matcher.text,
    command: texts.command.text,
  }
  const id = useId()
  const command = useRef<HTMLInputElement>(null)
  const isKnown = (HOOK_EVENTS as readonly string[]).includes(first.event)
  // The file may hold an event that isn't in the list. It is added as a choice, so that the picker
  // can show it and someone can edit the command without having to change the event.
  const events = isKnown ? HOOK_EVENTS : [...HOOK_EVENTS, first.event]
  // Name and matcher may stay empty. An event or command of spaces alone counts as missing.
  const isWhole = form.event.trim() !== '' && form.command.trim() !== ''
  const when = translate('hooks.field.event')
  const code = { mono: true, spellCheck: false, autoComplete: 'off' } as const

  const finish = () => finishAll(Object.values(texts))
  function submit(event: FormEvent) {
    event.preventDefault()
    // With a place the form replaces the hook that stands there; without one it is a new hook. The
    // kept texts are finished only once that is saved.
    if (isWhole) void save(entry ? { at: entry.at, form } : { form }, finish)
  }
  // Cancel finishes the kept texts, whereas closing the dialog in another way calls onClose alone
  // and leaves them unfinished.
  function cancel() {
    finish()
    props.onClose()
  }

  return (
    <ModalDialog
      open
      onOpenChange={(open) => open || isSaving || props.onClose()}
      initialFocus={command}
      title={translate(entry ? 'hooks.edit' : 'hooks.add')}
      closeLabel={translate('action.close')}
      actions={
        <>
          <Button disabled={isSaving} onClick={cancel}>
            {translate('action.cancel')}
          </Button>
          <Button variant="primary" type="submit" form={id} loading={isSaving} disabled={!isWhole}>
            {translate('your_vuzez.name.save')}
          </Button>
        </>
      }
    >
      <form id={id} className={styles.form} onSubmit={submit}>
        <TextField label={translate('hooks.field.name')} value={form.name} onValueChange={texts.name.write} />
        <div className={styles.field}>
          <span aria-hidden>{when}</span>
          <Select
            label={when}
            value={event}
            onValueChange={setEvent}
            options={events.map((event) => ({ value: event, label: `${humanizeIdentifier(event)} (${event})` }))}
          />
        </div>
        <TextField
          {...code}
          label={translate('hooks.field.matcher')}
          description={translate('hooks.field.matcher_hint')}
          value={form.matcher}
          onValueChange={texts.matcher.write}
        />
        <TextField
          {...code}
          ref={command}
          label={translate('hooks.field.command')}
          value={form.command}
          onValueChange={texts.command.write}
        />
        {problem}
      </form>
    </ModalDialog>
  )
}

/**
 * A change that has a place but no form takes the hook out. The place counts within the file as it
 * was at the opening, so entry and file must come from the same reading.
 */
export function DeleteHookDialog({ entry, ...props }: HookDialogProps & { entry: HookEntry }): ReactNode {
  const { isSaving, save, problem } = useSaving(props)
  return (
    <RemovalDialog
      title={translate('hooks.delete_title')}
      line={translate('hooks.delete_line')}
      label={translate('hooks.delete')}
      busy={isSaving}
      onClose={props.onClose}
      onRemove={() => void save({ at: entry.at })}
    >
      <p className={styles.code}>{translate('common.pair', { a: entry.name || entry.event, b: entry.command })}</p>
      {problem}
    </RemovalDialog>
  )
}
