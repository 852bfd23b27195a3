/*
 * Offers gradients as a labelled radio group and hands the id of the chosen one to its owner. It
 * keeps no choice itself: what is marked follows `selected`, so a change shows only once the owner
 * passes a new value.
 */
import type { CSSProperties, ReactNode } from 'react'
import { capitalized } from '#renderer/foundation/texts/names.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Radio, RadioGroupRoot } from '#renderer/kit/choice/choiceParts.tsx'
import type { VuzezGradient } from '#renderer/vuzez/look/colour.ts'
import styles from './profile.module.css'

interface ProfileColorPickerProps {
  /**
   * Has to be the id of one of the choices, or no swatch is marked.
   */
  selected: string
  choices: readonly VuzezGradient[]
  onChoose(id: string): void
}

/**
 * Each stop carries its light and dark value in one `light-dark()`, so CSS picks by colour scheme
 * without a new render. The cast is needed because CSSProperties doesn't know custom properties.
 */
const swatch = ({ light, dark }: VuzezGradient) =>
  ({
    '--swatch-a': `light-dark(${light[0]}, ${dark[0]})`,
    '--swatch-b': `light-dark(${light[1]}, ${dark[1]})`,
  }) as CSSProperties

export const ProfileColorPicker = ({ selected, choices, onChoose }: ProfileColorPickerProps): ReactNode => (
  <div className={styles.trait}>
    <span>{translate('your_vuzez.color')}</span>
    <RadioGroupRoot
      className={styles.colors}
      aria-label={translate('your_vuzez.color')}
      value={selected}
      onValueChange={(id) => onChoose(id as string)}
      data-vuzez-colors=""
    >
      {choices.map((one) => (
        <Radio
          key={one.id}
          value={one.id}
          aria-label={capitalized(one.id)}
          title={capitalized(one.id)}
          className={styles.color}
          style={swatch(one)}
          data-vuzez-color={one.id}
        />
      ))}
    </RadioGroupRoot>
  </div>
)
