/** What the computer of an environment is: how far its network reaches, and how large it is. */
import { type ReactNode, useId } from 'react'
import { NETWORK_PRESETS, type NetworkPreset } from '#renderer/foundation/cloud/environmentRecords.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { SegmentedControl } from '#renderer/kit/button/SegmentedControl.tsx'
import choice from '#renderer/kit/choice/choice.module.css'
import { Radio, RadioGroupRoot, RadioIndicator } from '#renderer/kit/choice/choiceParts.tsx'
import { Input } from '#renderer/kit/field/Input.tsx'
import fields from '#renderer/kit/field/fields.module.css'
import { FormBlock, Hint, Says } from '#renderer/places/environments/sheet/FormBlock.tsx'
import styles from '#renderer/places/environments/sheet/sheet.module.css'
import { type OfferedSize, sizeFacts, sizeName } from '#renderer/places/environments/sizes.ts'
import type { Form } from './form.ts'

interface BlockProps {
  form: Form
  /**
   * Carries just the fields that were touched: picking a network passes `{ network }`, without
   * domains or size.
   */
  onChange(change: Partial<Pick<Form, 'network' | 'domains' | 'size'>>): void
}

/**
 * The domains field is uncontrolled. It starts from the joined list and reports a new array on
 * each edit, so the separators stay as typed instead of being rewritten under the cursor. 'one,
 * two' is reported as ['one', 'two'], and blank text as an empty list.
 */
export function NetworkBlock({ form: { network, domains }, onChange }: BlockProps): ReactNode {
  const title = translate('environments.network')
  // Without a network there is no preset to show as chosen, so a hint takes the place of the
  // controls and nothing can be changed from here.
  if (!network) {
    return (
      <FormBlock title={title}>
        <Hint data-environment-network-unreadable="">{translate('environments.unreadable')}</Hint>
      </FormBlock>
    )
  }
  // The form's current preset and 'open', in the order of `NETWORK_PRESETS`: 'allowlist' makes two
  // segments. Once 'open' is the value, plain text replaces the control and the former preset is
  // no longer among the choices.
  const offered = NETWORK_PRESETS.filter((preset) => preset === network || preset === 'open')
  return (
    <FormBlock title={title} line={translate(`environments.network.${network}.line`)}>
      {network === 'open' ? (
        <Says data-environment-network="open">{translate('environments.network.open')}</Says>
      ) : (
        <SegmentedControl<NetworkPreset>
          aria-label={title}
          className={styles.start}
          value={network}
          options={offered.map((value) => ({ value, label: translate(`environments.network.${value}`) }))}
          onValueChange={(preset) => onChange({ network: preset })}
        />
      )}
      {network === 'allowlist' && (
        <Input
          className={fields.box}
          aria-label={translate('environments.network.domains')}
          placeholder={translate('environments.network.domains')}
          spellCheck={false}
          defaultValue={domains.join(', ')}
          onValueChange={(text) => onChange({ domains: text.split(/[\s,]+/).filter(Boolean) })}
        />
      )}
      <Hint data-environment-network-note="">{translate('environments.network.full_only')}</Hint>
    </FormBlock>
  )
}

interface SizeBlockProps extends BlockProps {
  offered: readonly OfferedSize[]
  /**
   * Tells the two meanings of a null size apart: in a saved environment it couldn't be read, in a
   * new one none has been picked.
   */
  isSaved: boolean
}

export function SizeBlock({ form: { size }, offered, isSaved, onChange }: SizeBlockProps): ReactNode {
  const title = translate('environments.size')
  const [only] = offered
  // Comes before the check for an empty offer, so that a saved environment without a size shows
  // the hint even when no sizes are offered.
  if (isSaved && !size) {
    return (
      <FormBlock title={title}>
        <Hint data-environment-size-unreadable="">{translate('environments.unreadable')}</Hint>
      </FormBlock>
    )
  }
  // `only` is the first size on offer, undefined when there are none. If it is also the last, it
  // is shown as text and nothing is written to the form.
  if (!only) return null
  return (
    <FormBlock title={title}>
      {offered.length === 1 ? (
        <Says data-environment-size={only.id}>{[sizeName(only), sizeFacts(only)].filter(Boolean).join(' · ')}</Says>
      ) : (
        <RadioGroupRoot
          aria-label={title}
          value={size ?? undefined}
          onValueChange={(id) => id !== null && onChange({ size: id })}
        >
          {offered.map((one) => (
            <SizeOption key={one.id} offered={one} isChosen={one.id === size} />
          ))}
        </RadioGroupRoot>
      )}
    </FormBlock>
  )
}

function SizeOption({ offered, isChosen }: { offered: OfferedSize; isChosen: boolean }) {
  const [nameId, factsId] = [useId(), useId()]
  // The chosen size stays enabled even when it is no longer available, so the form can show what
  // it holds. After another one is picked it becomes blocked, and its facts give way to the words
  // that it isn't offered.
  const isBlocked = !isChosen && !offered.available
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the radio is its control
    <label
      className={`${choice.option} ${styles.size}`}
      data-environment-size={offered.id}
      data-chosen={isChosen ? '' : undefined}
      data-environment-size-blocked={isBlocked ? 'not_offered' : undefined}
    >
      <Radio
        value={offered.id}
        disabled={isBlocked}
        className={choice.radio}
        aria-labelledby={nameId}
        aria-describedby={factsId}
      >
        <RadioIndicator className={choice.dot} />
      </Radio>
      <span id={nameId}>{sizeName(offered)}</span>
      <small id={factsId}>{isBlocked ? translate('environments.size.not_offered') : sizeFacts(offered)}</small>
    </label>
  )
}
