/**
 * Takes a key. It stands in its field and nowhere else: not in the state of a component, and not in an attribute, which a
 * copy of the page would hold.
 */
import { type FormEvent, type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import type { EngineProvider } from '#core/engine/providers.ts'
import { personWaits } from '#renderer/foundation/page/personWaits.ts'
import styles from '#renderer/connect/connect.module.css'
import { Step } from '#renderer/connect/dialog/Step.tsx'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { providerDisplayName } from '#renderer/foundation/engine/providerModels.ts'
import { type KeySaveOutcome, saveProviderKey } from '#renderer/foundation/engine/providers.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { RadioGroup, RadioOption } from '#renderer/kit/choice/RadioGroup.tsx'
import fields from '#renderer/kit/field/fields.module.css'
import { EyeIcon, EyeOffIcon } from '#renderer/kit/icons/icons.ts'
import { keyErrorText } from './keyErrorText.ts'
import { routeChoices } from './routes.ts'

interface KeyFormProps {
  provider: EngineProvider
  api: EngineHost
  initialKey?: string | undefined
  onSaved(outcome: KeySaveOutcome): void
}

export function KeyForm({ provider, api, initialKey = '', onSaved }: KeyFormProps): ReactNode {
  const field = useRef<HTMLInputElement>(null)
  const [isFilled, setFilled] = useState(initialKey !== '')
  const [isShown, setShown] = useState(false)
  const [isSaving, setSaving] = useState(false)
  const [refusal, setRefusal] = useState<KeySaveOutcome | null>(null)
  const [chosen, setChosen] = useState<string | null>(null)
  const routes = routeChoices(provider)
  const route = (routes.find(({ id }) => id === chosen) ?? routes.find(({ selected }) => selected) ?? routes[0])?.id

  // biome-ignore lint/correctness/useExhaustiveDependencies: what was pasted is where the person begins
  useLayoutEffect(() => {
    if (field.current) field.current.value = initialKey
  }, [])

  async function save(event: FormEvent) {
    event.preventDefault()
    const input = field.current
    const key = input?.value.trim()
    if (!input || !key || isSaving) return
    const isStillShown = () => field.current === input
    const stillWaits = personWaits()
    setSaving(true)
    setRefusal(null)
    const outcome = await saveProviderKey(api, provider, key, isStillShown, route)
    if (!isStillShown()) return
    setSaving(false)
    if (outcome === 'saved' || outcome === 'saved_for_now') {
      input.value = ''
      setFilled(false)
      setShown(false)
      onSaved(outcome)
    } else {
      setRefusal(outcome)
      requestAnimationFrame(() => stillWaits() && input.focus())
    }
  }

  return (
    <Step>
      <form className={styles.step} onSubmit={(event) => void save(event)}>
        {routes.length > 0 && (
          <div id="connect-route">
            <RadioGroup
              legend={translate('connect.stepfun_route.title')}
              name="billing-route"
              disabled={isSaving}
              value={route!}
              onValueChange={setChosen}
            >
              {routes.map(({ id, label }) => (
                <RadioOption key={id} value={id} label={translate(label)} />
              ))}
            </RadioGroup>
          </div>
        )}
        <div className={fields.field}>
          <label htmlFor="connect-key" className={fields.label}>
            {translate('connect.key_label')}
          </label>
          <span className={joinClasses(fields.box, styles.key)}>
            <input
              ref={field}
              id="connect-key"
              type={isShown ? 'text' : 'password'}
              autoComplete="off"
              autoCorrect="off"
              autoCapitalize="off"
              spellCheck={false}
              aria-invalid={refusal ? true : undefined}
              aria-describedby={
                joinClasses(refusal && 'connect-problem', routes.length > 0 && 'connect-route') || undefined
              }
              data-key-field=""
              data-autofocus=""
              onInput={({ currentTarget }) => setFilled(currentTarget.value.trim() !== '')}
            />
            <IconButton
              label={translate(isShown ? 'action.hide_details' : 'action.show_details')}
              icon={isShown ? <EyeOffIcon size={14} /> : <EyeIcon size={14} />}
              aria-pressed={isShown}
              data-key-toggle=""
              onClick={() => setShown(!isShown)}
            />
          </span>
          {refusal && (
            <p id="connect-problem" role="alert" className={fields.error}>
              {keyErrorText(refusal, providerDisplayName(provider))}
            </p>
          )}
        </div>
        <div className={styles.actions}>
          <Button type="submit" variant="primary" disabled={!isFilled} loading={isSaving} data-action="connect-key">
            {translate('connect.connect')}
          </Button>
        </div>
      </form>
    </Step>
  )
}
