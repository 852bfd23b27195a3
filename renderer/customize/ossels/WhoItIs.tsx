/*
 * Previews a specialist while its form is filled in, and lets the person pick its color. It keeps
 * no state: a picked color goes to `onColor`, and the pet and the chosen radio change once the
 * owner passes a new `form` down.
 */
import type { ReactNode } from 'react'
import type { VuzezColorway } from '#core/templates/template.ts'
import type { VuzezIdentity } from '#renderer/foundation/notices/crewTypes.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Radio, RadioGroupRoot } from '#renderer/kit/choice/choiceParts.tsx'
import { DotPet } from '#renderer/vuzez/creature/DotPet.tsx'
import { VUZEZ_IDENTITY_COLORS } from '#renderer/vuzez/crew/registry.ts'
import { VuzezMark } from '#renderer/vuzez/look/VuzezMark.tsx'
import styles from './editor.module.css'

interface WhoItIsProps {
  /**
   * Name, purpose and color are read from it. Words of nothing but spaces count as empty, so the
   * placeholder texts show instead.
   */
  form: VuzezIdentity
  /**
   * The cast of the picked value holds because the radios are made from `VUZEZ_IDENTITY_COLORS`.
   */
  onColor(color: VuzezColorway): void
}

/** How others will see it, with each key that is typed. */
export const WhoItIs = ({ form: { name, purpose, color }, onColor }: WhoItIsProps): ReactNode => (
  <div className={styles.seen}>
    <DotPet size={96} color={color} restOnly decorative />
    <h3 className="cut">{name.trim() || translate('crew.preview')}</h3>
    <p className={styles.purpose}>{purpose.trim() || translate('crew.preview_hint')}</p>
    <RadioGroupRoot
      className={styles.colors}
      aria-label={translate('crew.color')}
      value={color}
      onValueChange={(value) => onColor(value as VuzezColorway)}
    >
      {VUZEZ_IDENTITY_COLORS.map((one) => (
        <Radio key={one} value={one} className={styles.color} data-ring="inside">
          <VuzezMark size={40} color={one} />
          <span>{translate(`crew.color.${one}`)}</span>
        </Radio>
      ))}
    </RadioGroupRoot>
    <p className={styles.remark}>{translate('crew.identity_hint')}</p>
  </div>
)
