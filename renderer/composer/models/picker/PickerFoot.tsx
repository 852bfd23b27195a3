/** What the picker says and does about the highlighted row, and what a choice counts for. */
import { useId } from 'react'
import { useStore } from 'zustand'
import { formatKeyBinding } from '#core/keys/chords.ts'
import { credentialSourceLabel } from '#renderer/composer/models/credentialSource.ts'
import { UsageTrigger } from '#renderer/composer/models/usage/UsageTrigger.tsx'
import { MODEL_PICKER_SHORTCUTS } from '#renderer/foundation/engine/modelPicker.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { SegmentedControl } from '#renderer/kit/button/SegmentedControl.tsx'
import { PinIcon } from '#renderer/kit/icons/icons.ts'
import styles from './picker.module.css'
import type { ModelPickerProps } from './types.ts'
import type { Picker } from './usePicker.ts'

/**
 * Speaks of the highlighted row, which may change with each arrow key, while the choice between
 * this conversation and new ones belongs to the picker as a whole.
 */
export function PickerFoot({ props, picker }: { props: ModelPickerProps; picker: Picker }) {
  // Subscribes to the key in the store, so a new highlight redraws the foot alone. The key is
  // handed on, which finds the row that belongs to this render.
  const row = picker.highlighted(useStore(picker.highlight, ({ key }) => key))
  // Null for agents, their models and the "more" row. Then the connection's source stays empty and
  // the pin button is gone.
  const model = row?.kind === 'model' ? row.model : null
  const source = model && credentialSourceLabel(model.provider)
  // Pins are kept as model keys, so keys are compared and not objects.
  const isPinned = model !== null && props.pinned.includes(model.key)
  const useForId = useId()
  // The control and its key hint depend on onSetDefault, the same prop without which Search
  // ignores the chord. The hint therefore never shows for a key that does nothing.
  return (
    <footer className={styles.foot}>
      <span className={`cut ${styles.source}`} data-model-connection-source="">
        {source && translate('common.pair', { a: model.provider.name, b: source })}
      </span>
      <span className="space" />
      <UsageTrigger />
      {props.onTogglePin && model && (
        <Button
          variant="ghost"
          data-size="compact"
          icon={<PinIcon size={14} />}
          aria-pressed={isPinned}
          data-model-pin-active=""
          onClick={() => picker.togglePin(model)}
        >
          <span className={styles.label}>{translate(isPinned ? 'model.unpin' : 'model.pin')}</span>
        </Button>
      )}
      {props.onSetDefault && (
        <span className={styles.use}>
          <span id={useForId} className={styles.label}>
            {translate('model.use_for')}
          </span>
          <SegmentedControl<Picker['usedFor']>
            aria-labelledby={useForId}
            value={picker.usedFor}
            onValueChange={picker.setUsedFor}
            options={[
              { value: 'session', label: translate('model.use_session') },
              { value: 'new', label: translate('model.use_new') },
            ]}
          />
          <kbd className="key">{formatKeyBinding(MODEL_PICKER_SHORTCUTS.setDefault, isMac)}</kbd>
        </span>
      )}
    </footer>
  )
}
