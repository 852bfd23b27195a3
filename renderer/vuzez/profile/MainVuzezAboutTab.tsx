/** The Vuzez's own side of the profile. */
import type { ReactNode } from 'react'
import type { ConfigWriteResult } from '#renderer/foundation/engine/config.ts'
import { toastConfigResult } from '#renderer/foundation/engine/configToasts.ts'
import { formatShortDate, vuzezLivesLabel } from '#renderer/content/display/labels.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { useHost, useLayout, useVuzezStatus } from '#renderer/foundation/state/contexts.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { ModelsIcon, MonitorIcon } from '#renderer/kit/icons/icons.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { openVuzezSheet } from '#renderer/shell/stores/vuzezView.ts'
import { isCustomVuzezColor, resolveVuzezColor, VUZEZ_CHARACTER_COLORS } from '#renderer/vuzez/look/colour.ts'
import { useCurrentVuzezColor } from '#renderer/vuzez/look/currentColour.ts'
import { isCandidate } from '#renderer/vuzez/memory/lens.ts'
import { useMemoryLens } from '#renderer/vuzez/memory/lensStore.ts'
import { setVuzezColor, setVuzezName, useVuzezNameShared } from '#renderer/vuzez/settings/nameAndColour.ts'
import { useSoulDocument } from '#renderer/vuzez/soul/soul.ts'
import { ProfileColorPicker } from './ProfileColorPicker.tsx'
import { firstLine } from './firstLine.ts'
import { ProfileNameRow } from './ProfileNameRow.tsx'
import { ProfileCard } from './ProfileCard.tsx'
import styles from './profile.module.css'

/**
 * The name and colour shown come from shared state, and both editors save through `tell`, which
 * reports the result. The cards above open sheets instead of editing in place. `brain` is a ready
 * label, and its line is left out when there is none.
 */
export function MainVuzezAboutTab({ brain }: { brain: string | null }): ReactNode {
  const name = useVuzezStatus(({ name }) => name)
  const color = useCurrentVuzezColor()
  const isShared = useVuzezNameShared()
  const toasts = useToastManager()
  // Saving this usual name, or nothing at all, sends null to setVuzezName, so the default isn't
  // stored as if it were a name of one's own.
  const usualName = translate('vuzez.default_name')
  // A custom colour isn't among the character colours. It is resolved to a gradient and added to
  // the choices, as otherwise the picker would have no swatch for it.
  const own = isCustomVuzezColor(color) ? resolveVuzezColor(color) : null

  // Reports the result and answers whether the change counts as saved. ProfileNameRow needs that
  // answer to decide if the written text can be let go. A null result shows no toast and counts as
  // saved, while `unconfirmed` and `unchanged` answer false, so the text is kept for another try.
  async function tell(change: Promise<ConfigWriteResult | null>) {
    const result = await change
    if (result) toastConfigResult(toasts, result)
    return result?.kind !== 'unconfirmed' && result?.kind !== 'unchanged'
  }
  return (
    <>
      <section className={styles.aspects} aria-label={translate('your_vuzez.tab.about')}>
        <SoulCard />
        <MemoryCard />
      </section>
      <section className={styles.traits}>
        <ProfileNameRow
          id="default"
          name={name}
          hint={translate(isShared ? 'your_vuzez.name.shared' : 'your_vuzez.name.here', { name: usualName })}
          onSave={(text) => tell(setVuzezName(text === usualName ? null : text || null))}
        />
        <ProfileColorPicker
          selected={color}
          choices={own ? [...VUZEZ_CHARACTER_COLORS, own] : VUZEZ_CHARACTER_COLORS}
          onChoose={(id) => void tell(setVuzezColor(id))}
        />
        <ul>
          {HOST_CAN.thisComputer && (
            <li>
              <MonitorIcon />
              {translate(vuzezLivesLabel())}
            </li>
          )}
          {brain && (
            <li>
              <ModelsIcon />
              {translate('your_vuzez.thinks_with', { model: brain })}
            </li>
          )}
        </ul>
      </section>
    </>
  )
}

/** In a narrow window the profile would lie over what opens. */
function useOpenSheet() {
  const isDrawer = useLayout(({ wide }) => !wide)
  const setRight = useLayout(({ setRight }) => setRight)
  return (sheet: 'soul' | 'memory') => {
    openVuzezSheet(sheet)
    if (isDrawer) setRight(false)
  }
}

function SoulCard() {
  const name = useVuzezStatus(({ name }) => name)
  const open = useOpenSheet()
  const soul = useSoulDocument()
  // A null document leaves `words` null, and the foot then says that loading failed. An undefined
  // one gives an empty foot, and a document of blank lines only gets the text for an empty soul.
  const words = soul && (firstLine(soul.text) || translate('your_vuzez.soul.empty'))
  return (
    <ProfileCard
      kind="soul"
      title={translate('your_vuzez.soul')}
      line={translate('your_vuzez.soul.sub', { name })}
      foot={words ?? (soul === null ? translate('common.load_failed') : '')}
      onOpen={() => open('soul')}
    />
  )
}

function MemoryCard() {
  const name = useVuzezStatus(({ name }) => name)
  const open = useOpenSheet()
  const { lens } = useMemoryLens()
  // While an Engine starts, the host answers for it as for memory that is off.
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  // Only an Engine that is ready can be believed when it says off. Before that the card falls
  // through to a blank foot.
  const isOff = lens?.state === 'off' && isReady
  // Candidates don't count as facts here: with five facts of which two are candidates, the card
  // counts three. A missing lens or list becomes an empty array.
  const facts = (!isOff && lens?.facts?.filter((fact) => !isCandidate(fact))) || []
  // Without facts this is -Infinity, so it may be used only after `facts.length` has been checked,
  // as the foot below does.
  const newest = Math.max(...facts.map(({ at }) => at))
  // That there is nothing yet is said only once the lens is ready. Until then the foot stays
  // blank.
  const rest = lens?.state === 'ready' ? translate('your_vuzez.memory.nothing_yet') : ''
  return (
    <ProfileCard
      kind="memory"
      title={translate('your_vuzez.memory')}
      line={translate('your_vuzez.memory.sub', { name })}
      foot={isOff ? translate('your_vuzez.memory.off') : facts.length ? formatShortDate(newest) : rest}
      count={facts.length ? translatePlural('your_vuzez.memory.count', facts.length) : undefined}
      onOpen={() => open('memory')}
    />
  )
}
