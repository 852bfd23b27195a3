/*
 * Shows a dialog while `useKeyAsk` holds a wish for a provider's key, and sends what is typed
 * through the `commands` that came with that wish. Closing settles it with `closeKeyAsk`: true
 * once the key is saved, false when the person gives up. A refusal keeps the dialog open for
 * another try, except an unconfirmed one, which locks the field so that only closing is left.
 */
import { type FormEvent, type ReactNode, useRef, useState } from 'react'
import { brandKeyFor } from '#renderer/foundation/page/brands.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import type { KeyOutcome } from '#renderer/foundation/thread/types.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { TitledDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import fields from '#renderer/kit/field/fields.module.css'
import { BrandMark } from '#renderer/kit/marks/BrandMark.tsx'
import { brandKindOf } from '#renderer/kit/marks/brandGlyphs.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { type CloudKeyAsk, closeKeyAsk, markKeyUnconfirmed, useKeyAsk } from './keyAsk.ts'
import styles from './cloudKey.module.css'

/**
 * Outcomes that have no entry here are shown as 'connect.error.other'.
 */
const problems: Partial<Record<KeyOutcome, TextKey>> = {
  rejected: 'connect.error.rejected',
  not_allowed: 'outcome.not_allowed',
  stale: 'outcome.stale',
  unconfirmed: 'cloud_key.unconfirmed',
}

/** Asks for the key of a cloud computer, as long as one is wanted. */
export function CloudKeyHost(): ReactNode {
  const ask = useKeyAsk()
  // Keyed by the provider, so a wish for another one starts with an empty field and without the
  // refusal of the one before.
  return ask && <KeyAskDialog key={ask.provider.id} ask={ask} />
}

/** The key stands in its field and nowhere else, and leaves it as soon as it is sent. */
function KeyAskDialog({ ask }: { ask: CloudKeyAsk }) {
  useLocale()
  const { provider, commands } = ask
  const { id, routeId, name } = provider
  // The input is uncontrolled: state only learns through `isFilled` whether there is something in
  // it, never the key itself.
  const field = useRef<HTMLInputElement>(null)
  const [isFilled, setFilled] = useState(false)
  const [isSaving, setSaving] = useState(false)
  const [refusal, setRefusal] = useState<KeyOutcome | null>(null)
  const isLocked = refusal === 'unconfirmed'
  // Does nothing during a save, whichever way the dialog is told to close, so the wish isn't
  // settled as false while its outcome is still open.
  const close = () => !isSaving && closeKeyAsk(ask, false)

  async function save(event: FormEvent) {
    event.preventDefault()
    const input = field.current
    // A pasted key often brings spaces along. One that is all spaces becomes '' and ends at the
    // check below.
    const key = input?.value.trim()
    if (!input || !key || isSaving || isLocked) return
    // Emptied before the wait, so the key is gone from the page whatever the outcome. Setting
    // `value` by hand fires no input event, hence `setFilled(false)` beside it.
    input.value = ''
    setFilled(false)
    setRefusal(null)
    setSaving(true)
    const outcome = await commands.setKey(id, key)
    setSaving(false)
    if (outcome === 'saved') return closeKeyAsk(ask, true)
    // Noted outside this component too, because the lock in `isLocked` ends with the dialog.
    if (outcome === 'unconfirmed') markKeyUnconfirmed()
    setRefusal(outcome)
    // Waits a frame so that the refusal is rendered first. After 'unconfirmed' the field is
    // disabled by then and takes no focus.
    requestAnimationFrame(() => input.focus())
  }

  return (
    <TitledDialog
      variant="dialog"
      open
      onOpenChange={(open) => !open && close()}
      title={translate('cloud_key.title', { provider: name })}
      closeLabel={translate('action.close')}
      initialFocus={field}
      actions={
        <>
          <Button variant="ghost" disabled={isSaving} onClick={close}>
            {translate('action.cancel')}
          </Button>
          <Button
            variant="primary"
            type="submit"
            form="cloud-key-form"
            disabled={!isFilled || isLocked}
            loading={isSaving}
            data-action="cloud-key"
          >
            {translate('cloud_key.use')}
          </Button>
        </>
      }
    >
      <form id="cloud-key-form" className={styles.form} onSubmit={(event) => void save(event)}>
        <div className={fields.field}>
          <span className={fields.label}>{translate('cloud_key.provider')}</span>
          <p className={styles.provider} data-cloud-key-provider="">
            <BrandMark kind={brandKindOf(id, routeId)} name={name} service={brandKeyFor(id, routeId, name)} size={24} />
            {name}
          </p>
        </div>
        <div className={fields.field}>
          <label htmlFor="cloud-key" className={fields.label}>
            {translate('connect.key_label')}
          </label>
          <input
            ref={field}
            id="cloud-key"
            type="password"
            className={fields.box}
            autoComplete="off"
            autoCorrect="off"
            autoCapitalize="off"
            spellCheck={false}
            disabled={isLocked}
            aria-invalid={refusal ? true : undefined}
            aria-describedby={refusal ? 'cloud-key-line cloud-key-problem' : 'cloud-key-line'}
            data-cloud-key-field=""
            onInput={({ currentTarget }) => setFilled(currentTarget.value.trim() !== '')}
          />
          <p id="cloud-key-line" className={fields.description}>
            {translate('cloud_key.line')}
          </p>
          {refusal && (
            <p id="cloud-key-problem" role="alert" className={fields.error}>
              {translate(problems[refusal] ?? 'connect.error.other', { provider: name })}
            </p>
          )}
        </div>
      </form>
    </TitledDialog>
  )
}
