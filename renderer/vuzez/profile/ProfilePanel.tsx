/** Who the Vuzez is, or a specialist at whose home the person is: how it does, what it is made of, and what can be done with it. */
import { type ReactNode, useEffect, useRef } from 'react'
import { ESCAPE_KEY } from '#renderer/vuzez/sheets/escapeKey.ts'
import { useHomeOwner } from '#renderer/composer/view/useTitle.ts'
import type { VuzezIdentity } from '#renderer/foundation/notices/crewTypes.ts'
import { playCue } from '#renderer/foundation/notices/sounds.ts'
import { useApp, useLayout, useVuzezStatus } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { isComposing, listen } from '#renderer/kit/core/page/dom.ts'
import { CloseIcon, PencilIcon } from '#renderer/kit/icons/icons.ts'
import { ScrollArea } from '#renderer/kit/layout/scroll/ScrollArea.tsx'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { isOverlayOpen } from '#renderer/shell/stores/focus.ts'
import { closeVuzezAbout, setVuzezRenaming, useVuzezView, vuzezViewState } from '#renderer/shell/stores/vuzezView.ts'
import { DotPet } from '#renderer/vuzez/creature/DotPet.tsx'
import { homeStateOf } from '#renderer/vuzez/crew/status.ts'
import { VuzezCaption } from '#renderer/vuzez/row/VuzezCaption.tsx'
import { useFocusBack } from '#renderer/vuzez/sheets/useFocusBack.ts'
import { SpecialistAboutTab } from './SpecialistAboutTab.tsx'
import { MainVuzezAboutTab } from './MainVuzezAboutTab.tsx'
import { ProfileActions } from './ProfileActions.tsx'
import { ProfileFoot } from './ProfileFoot.tsx'
import styles from './profile.module.css'

/** In a narrow window the profile lies in one itself. */
const DRAWER = '[data-side="right"][data-drawer]'

/**
 * One panel serves both kinds of profile, and `member` decides between them throughout. The page
 * inside is keyed by the id of the member, so going from one specialist to another, or to the
 * Vuzez, starts it afresh instead of carrying over local state.
 */
export function ProfilePanel(): ReactNode {
  useLocale()
  const activeId = useApp(({ activeId }) => activeId)
  const ofHome = useVuzezView(({ ofHome }) => ofHome)
  const owner = useHomeOwner(activeId ?? '')
  // A specialist is shown only if the profile was opened for the home and that home has a member
  // as its owner. Otherwise it falls back to the Vuzez itself.
  const member = (ofHome && owner?.member) || null
  const usualModel = useApp(({ config }) => config?.model ?? null)
  const ownName = useVuzezStatus(({ name }) => name)
  const isDrawer = useLayout(({ wide }) => !wide)
  const setRight = useLayout(({ setRight }) => setRight)
  const name = member?.name ?? ownName
  // The first filled value wins: the external agent, then the member's own model, then the
  // configured one. An empty string is passed over like a missing value. A member with both an
  // external agent and a model is therefore labelled with the agent.
  const brain = member?.externalAgentId || member?.model || usualModel
  const panel = useRef<HTMLElement>(null)
  const way = useRef<HTMLButtonElement>(null)
  useFocusBack(panel, way)

  // In a drawer the right side is shut as well, since the profile lies in it. The footer calls
  // this whenever it leaves, while the actions and the specialist's tab call it only in a drawer,
  // because a column beside the chat can stay open.
  function close() {
    closeVuzezAbout()
    if (isDrawer) setRight(false)
  }
  // There is no dependency list on purpose of freshness: the listener is set anew after each
  // render, so `close` sees the current layout.
  useEffect(() =>
    listen(
      window,
      'keydown',
      (event) => {
        // An Escape that was already handled, that belongs to an input method still composing, or
        // that an open overlay should get is left alone.
        if (event.key !== 'Escape' || event.defaultPrevented || isComposing(event) || isOverlayOpen(DRAWER)) return
        // With focus elsewhere, such as in the composer, Escape keeps its meaning there.
        if (!panel.current?.contains(document.activeElement)) return
        event.preventDefault()
        // The listener sits on the window in the capture phase, so stopping the event here keeps
        // it from the handlers further down.
        event.stopPropagation()
        // The first Escape only ends renaming, and the next one closes the profile. The flag is
        // read from the store at the time of the key press.
        if (vuzezViewState().renaming) setVuzezRenaming(false)
        else close()
      },
      { capture: true },
    ),
  )

  return (
    <aside
      ref={panel}
      className={`sheet ${styles.panel}`}
      aria-label={translate('vuzez.about', { name })}
      data-vuzez-about=""
      data-drawn={isDrawer ? 'drawer' : 'column'}
    >
      <header className={styles.bar}>
        <kbd aria-hidden className="key" data-cap="">
          {ESCAPE_KEY}
        </kbd>
        <IconButton
          ref={way}
          label={translate('action.close')}
          icon={<CloseIcon />}
          onClick={close}
          data-vuzez-close=""
        />
      </header>
      <ScrollArea className={styles.scroller} viewportLabel={translate('vuzez.about', { name })}>
        <div className={styles.page} key={member?.id}>
          <section className={styles.self}>
            {member ? <Specialist one={member} /> : <Main />}
            <ProfileActions {...{ member, brain }} onLeave={() => isDrawer && close()} />
          </section>
          {member ? (
            <SpecialistAboutTab one={member} brain={brain} onLeave={() => isDrawer && close()} />
          ) : (
            <MainVuzezAboutTab brain={brain} />
          )}
        </div>
      </ScrollArea>
      <ProfileFoot {...{ member, name, brain }} onLeave={close} />
    </aside>
  )
}

/**
 * Both pets share this handler. It lies outside the components, so it stays the same function
 * between renders.
 */
const pet = () => playCue('pet')

/**
 * The head of the Vuzez's own profile. Its pencil only sets the shared flag; the form then appears
 * further down, in the name row of MainVuzezAboutTab.
 */
function Main() {
  const name = useVuzezStatus(({ name }) => name)
  const caption = useVuzezStatus(({ caption }) => caption)
  const mark = useVuzezStatus(({ mark }) => mark)
  return (
    <>
      <div className={styles.stage} data-vuzez-stage="">
        <DotPet size={132} label={translate('vuzez.label', { name, caption })} interactive onPet={pet} />
      </div>
      <h2 className={styles.name}>
        <span className="cut">{name}</span>
        <IconButton
          data-size="compact"
          label={translate('your_vuzez.edit_name')}
          icon={<PencilIcon size={14} />}
          onClick={() => setVuzezRenaming(true)}
          data-vuzez-pencil=""
        />
      </h2>
      <p aria-live="polite">
        <VuzezCaption caption={caption} mark={mark} />
      </p>
    </>
  )
}

/**
 * The head of a specialist's profile. It has no status of its own in the store, so mark, state and
 * word are all worked out from the conversation that is its home.
 */
function Specialist({ one: { name, color, homeThreadId } }: { one: VuzezIdentity }) {
  const conversations = useApp(({ conversations }) => conversations)
  // If the home conversation isn't in the list, the pet gets no mark.
  const mark = conversations.find(({ id }) => id === homeThreadId)?.row.mark ?? null
  // The same word goes into the label of the pet and the status line, so what is read aloud and
  // what is seen agree.
  const { state, word } = homeStateOf(conversations, homeThreadId)
  return (
    <>
      <div className={styles.stage} data-vuzez-stage="">
        <DotPet
          size={132}
          label={translate('vuzez.label', { name, caption: word })}
          color={color}
          signal={{ act: 'rest', mark }}
          interactive
          onPet={pet}
        />
      </div>
      <h2 className={styles.name}>
        <span className="cut">{name}</span>
      </h2>
      <p aria-live="polite">
        <StatusLine state={state} word={word} />
      </p>
    </>
  )
}
