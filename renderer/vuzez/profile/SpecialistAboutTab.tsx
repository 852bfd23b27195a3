/** A specialist's side of the profile. Its instructions are written where it is edited. */
import { type ReactNode, useContext } from 'react'
import type { VuzezIdentity } from '#renderer/foundation/notices/crewTypes.ts'
import { HostContext } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { ModelsIcon } from '#renderer/kit/icons/icons.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { openCustomize } from '#renderer/shell/stores/customize.ts'
import { VUZEZ_IDENTITY_COLORS } from '#renderer/vuzez/crew/registry.ts'
import { saveSpecialist } from '#renderer/vuzez/crew/sync.ts'
import { VUZEZ_CHARACTER_COLORS } from '#renderer/vuzez/look/colour.ts'
import { ProfileColorPicker } from './ProfileColorPicker.tsx'
import { firstLine } from './firstLine.ts'
import { ProfileNameRow } from './ProfileNameRow.tsx'
import { ProfileCard } from './ProfileCard.tsx'
import styles from './profile.module.css'

/**
 * Only colours that are both a character colour and an identity colour are offered, in the order
 * of the character colours. The cast widens the list so that `includes` takes any string.
 */
const colours = VUZEZ_CHARACTER_COLORS.filter(({ id }) => (VUZEZ_IDENTITY_COLORS as readonly string[]).includes(id))

interface SpecialistAboutTabProps {
  one: VuzezIdentity
  brain: string | null
  onLeave(): void
}

/**
 * Name and colour are saved from here, while the soul card leads to the page where a specialist is
 * edited. An empty or unchanged name answers true without a request, so the form is done with it
 * and the old name stays.
 */
export function SpecialistAboutTab({ one, brain, onLeave }: SpecialistAboutTabProps): ReactNode {
  const host = useContext(HostContext)!
  const toasts = useToastManager()
  const { id, name, color, instructions } = one

  // Sends the whole identity with the changes laid over it, together with the one it started from.
  // Changing only the colour thus still carries the name and the instructions. The answer goes
  // back to ProfileNameRow, which keeps the written text when it is false.
  async function change(changes: Partial<VuzezIdentity>) {
    const outcome = await saveSpecialist(host.getState(), { ...one, ...changes }, one)
    // A change that is still waiting counts as saved, so it brings up no error and the draft is
    // let go.
    const isSaved = outcome === 'done' || outcome === 'waiting'
    if (!isSaved) toasts.add({ title: translateLive('crew.save_failed') })
    return isSaved
  }
  // `onLeave` comes first, so that a profile in a drawer doesn't lie over the page that opens. In
  // a column it does nothing.
  function edit() {
    onLeave()
    openCustomize('ossels', { kind: 'edit_vuzez', id })
  }
  return (
    <>
      <section className={styles.aspects} aria-label={translate('your_vuzez.tab.about')} data-specialist-identity={id}>
        <ProfileCard
          kind="soul"
          title={translate('your_vuzez.soul')}
          line={translate('your_vuzez.soul.sub', { name })}
          foot={firstLine(instructions) || translate('your_vuzez.soul.empty')}
          onOpen={edit}
        />
      </section>
      <section className={styles.traits}>
        <ProfileNameRow
          id={id}
          name={name}
          hint={translate('crew.name_hint')}
          onSave={async (text) => !text || text === name || change({ name: text })}
        />
        <ProfileColorPicker
          selected={color}
          choices={colours}
          onChoose={(color) => void change({ color } as typeof one)}
        />
        {brain && (
          <ul>
            <li>
              <ModelsIcon />
              {translate('your_vuzez.thinks_with', { model: brain })}
            </li>
          </ul>
        )}
      </section>
    </>
  )
}
