/**
 * The Vuzez on the desktop, a page of its own. It has neither host state nor conversations: a main window tells it what to
 * show, and carries out what the person does here.
 */
import { type ReactNode, type Ref, useCallback, useEffect, useRef, useState } from 'react'
import type { FloatingSnapshot } from '#core/records/floating.ts'
import { readPref } from '#renderer/foundation/kept/prefs.ts'
import { floatingHost } from '#renderer/foundation/state/floating.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import type { VuzezAct } from '#renderer/foundation/thread/types.ts'
import { isComposing } from '#renderer/kit/core/page/dom.ts'
import { ChatIcon, ChevronDownIcon, EyeOffIcon, VoiceIcon } from '#renderer/kit/icons/icons.ts'
import { DotPet } from '#renderer/vuzez/creature/DotPet.tsx'
import { VuzezCaption } from '#renderer/vuzez/row/VuzezCaption.tsx'
import { Activity } from './Activity.tsx'
import { AskBox, notAsking } from './AskBox.tsx'
import styles from './floating.module.css'
import { useCarrying } from './useCarrying.ts'
import { useHeldCaption } from './useHeldCaption.ts'

/** What is open below the first line. */
type Mode = 'vuzez' | 'ask' | 'tray'

/**
 * Bounds of the height that is told to the host, in CSS pixels. A card measured at 30 is told as
 * 48, one at 700 as 480.
 */
const [LEAST_HEIGHT, MOST_HEIGHT] = [48, 480]
const CREATURE = 52

/**
 * Draws the last snapshot the host sent and hands what the person does back through the host, so
 * no conversation is changed here. What is kept on this side is how the page stands: the open
 * mode, the question being asked, and whether anybody can see it.
 */
export function FloatingApp(): ReactNode {
  useLocale()
  // Read once, on mount. The effects and callbacks below depend on this value, and a stable one
  // keeps them from subscribing again at a later render.
  const [host] = useState(floatingHost)
  // Null until the host answers `ready`. Until then the default name, an empty list and the
  // resting signal stand in.
  const [snapshot, setSnapshot] = useState<FloatingSnapshot | null>(null)
  const [mode, setMode] = useState<Mode>('vuzez')
  // Kept here because the ask box is mounted only in its own mode: the folder and the problem of a
  // failed question must outlive its closing. The folder starts from the stored preference, so a
  // reload keeps it too.
  const [asking, setAsking] = useState(() => ({ ...notAsking, chosenFolder: readPref('floating.folder') }))
  /** Nobody sees the page: nothing in it moves. */
  const [isAway, setAway] = useState(false)
  const card = useRef<HTMLElement>(null)
  const vuzez = useRef<HTMLButtonElement>(null)

  // Both listeners have to be in place before `ready` is called, since a host may answer it at
  // once with the first snapshot, and that one would be lost.
  useEffect(() => {
    if (!host) return
    const ends = [
      host.onSnapshot(setSnapshot),
      host.onMode((told) => {
        // "away" stops the movement and closes what was open, "back" starts it again and leaves
        // the mode as it is, and "ask" does both: it counts as seen and opens the ask box.
        setAway(told === 'away')
        if (told !== 'back') setMode(told === 'ask' ? 'ask' : 'vuzez')
        // It may be open already, with the focus elsewhere.
        if (told === 'ask') requestAnimationFrame(() => card.current?.querySelector('textarea')?.focus())
      }),
    ]
    host.ready()
    return () => {
      for (const end of ends) end()
    }
  }, [host])

  // The window follows its card. A ResizeObserver also reports once when it begins to observe, so
  // the first height needs no call of its own.
  useEffect(() => {
    if (!host) return
    const tell = () => {
      // Rounded up, so that 71.2 becomes 72 and no part of a pixel row is cut off.
      const height = Math.ceil(card.current!.getBoundingClientRect().height)
      host.size(Math.max(LEAST_HEIGHT, Math.min(height, MOST_HEIGHT)))
    }
    const observer = new ResizeObserver(tell)
    observer.observe(card.current!)
    return () => observer.disconnect()
  }, [host])

  // Closes whatever is open below the first line. The focus goes to the Vuzez button, which is
  // mounted in all modes; left in the ask box or the tray, it would be lost as they unmount.
  const collapse = useCallback(() => {
    setMode('vuzez')
    vuzez.current?.focus()
    host?.collapse()
  }, [host])

  useEffect(() => {
    function hear(event: KeyboardEvent) {
      // An inner part that has used Escape itself marks the event as handled, so closing a list of
      // files doesn't close the whole box. While text is being composed, Escape belongs to the
      // input method.
      if (event.key !== 'Escape' || event.defaultPrevented || isComposing(event)) return
      event.preventDefault()
      collapse()
    }
    addEventListener('keydown', hear)
    return () => removeEventListener('keydown', hear)
  }, [collapse])

  /** As soon as they are drawn. */
  const enterRows = () =>
    requestAnimationFrame(() => card.current?.querySelector<HTMLElement>('[data-floating-row]')?.focus())

  // Pressing the open one again collapses the card and tells the host. Going from one to the other
  // only changes the mode.
  const toggle = (wanted: Mode) => (mode === wanted ? collapse() : setMode(wanted))
  const name = snapshot?.name ?? translate('vuzez.default_name')
  const rows = snapshot?.rows ?? []
  // Caption and mark go through the hook as a pair, so the words on screen and their mark change
  // together, and not with each snapshot.
  const { caption, mark } = useHeldCaption(snapshot?.caption ?? '', snapshot?.mark ?? null)
  // The rows are looked at as well, because a row can need the person while the first line speaks
  // of something else.
  const needsPerson = mark === 'lantern' || rows.some((row) => row.mark === 'lantern')
  // The callback is for a press that didn't become a drag. A refused command is dropped without a
  // word here, as with voice and hide.
  const carrying = useCarrying(host, () => void host?.command({ kind: 'home' }).catch(() => {}))

  return (
    <main
      ref={card}
      className={styles.card}
      data-floating-root=""
      data-mode={mode}
      data-attention={needsPerson ? '' : undefined}
      data-away={isAway ? '' : undefined}
      onContextMenu={(event) => {
        // Text being written keeps the system's menu, for pasting. Elsewhere the menu is held back
        // and the focus returns to the Vuzez.
        if (event.target instanceof HTMLTextAreaElement) return
        event.preventDefault()
        vuzez.current?.focus()
      }}
    >
      <button
        type="button"
        ref={vuzez}
        className={styles.presence}
        data-ring="inside"
        data-floating-vuzez=""
        aria-label={translate('vuzez.label', { name, caption })}
        aria-description={translate('floating.open_home', { name })}
        aria-keyshortcuts="ArrowLeft ArrowRight ArrowUp ArrowDown"
        {...carrying}
      >
        <span className={styles.likeness}>
          {!isAway && <DotPet size={CREATURE} decorative signal={signalOf(snapshot)} color={snapshot?.color} />}
        </span>
        <span className={styles.words}>
          <strong className="cut" dir="auto">
            {name}
          </strong>{' '}
          <VuzezCaption caption={caption} mark={mark} className={styles.standing} />
        </span>
      </button>
      <div className={styles.controls}>
        <Control
          label={translate('floating.ask', { name })}
          icon={<ChatIcon size={14} />}
          pressed={mode === 'ask'}
          onClick={() => toggle('ask')}
          data-floating-ask=""
        />
        {snapshot?.calls && (
          <Control
            label={translate('vuzez.voice.title')}
            icon={<VoiceIcon size={14} />}
            onClick={() => void host?.command({ kind: 'voice' }).catch(() => {})}
            data-floating-voice=""
          />
        )}
        <Control
          label={translate('floating.hide')}
          icon={<EyeOffIcon size={14} />}
          onClick={() => void host?.hide().catch(() => {})}
          data-floating-hide=""
        />
        <Control
          label={
            rows.length > 0
              ? translate('floating.activity_count', { n: formatNumber(rows.length) })
              : translate('floating.activity')
          }
          icon={
            <>
              {rows.length > 0 && <span>{formatNumber(rows.length)}</span>}
              <ChevronDownIcon size={12} />
            </>
          }
          pressed={mode === 'tray'}
          onClick={() => toggle('tray')}
          onKeyDown={(event) => {
            // Opens the tray and steps into its first row. The rows exist only after the next
            // render, which is why `enterRows` waits a frame. Without rows there is nowhere to go,
            // and the key is left alone.
            if (event.key !== 'ArrowDown' || rows.length === 0) return
            event.preventDefault()
            setMode('tray')
            enterRows()
          }}
          data-floating-tray=""
        />
      </div>
      {mode === 'ask' && (
        <AskBox
          {...{ host, snapshot, name, asking }}
          onAsking={(change) => setAsking((now) => ({ ...now, ...change }))}
          onSent={collapse}
        />
      )}
      {mode === 'vuzez' && asking.problem && (
        <div className={styles.below}>
          <p className={styles.told} role="status" data-tone="danger" data-floating-error="">
            {asking.problem}
          </p>
        </div>
      )}
      {mode === 'tray' && <Activity {...{ host, rows }} />}
      <span className="unseen" aria-live="polite">
        {mark === 'lantern' ? caption : ''}
      </span>
    </main>
  )
}

/**
 * What the creature acts out. The defaults serve the time before the first snapshot, when it rests
 * with no agents.
 */
function signalOf(snapshot: FloatingSnapshot | null) {
  const { act = 'rest', kind = null, agents = 0, failed = null } = snapshot ?? {}
  return { act: act as VuzezAct, kind, agents, failed }
}

/**
 * The label is both the accessible name and the tooltip. Where `pressed` is left out, no pressed
 * state is announced, so hide and voice are plain buttons while ask and the tray are toggles.
 */
interface ControlProps extends React.ComponentPropsWithoutRef<'button'> {
  label: string
  icon: ReactNode
  pressed?: boolean
  ref?: Ref<HTMLButtonElement>
}

/** The window is no larger than its words: a tooltip of the page would cover them, the system's stands beside. */
const Control = ({ label, icon, pressed, ...button }: ControlProps) => (
  <button type="button" {...button} className={styles.control} aria-label={label} title={label} aria-pressed={pressed}>
    {icon}
  </button>
)
