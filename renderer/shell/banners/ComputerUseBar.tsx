/** An agent at the person's own screen: that it is there, how to take it off, and its question before it begins. */
import type { ReactNode } from 'react'
import type { ComputerUseState } from '#core/records/computerUse.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { useArmed } from '#renderer/kit/button/useArmed.ts'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { StateGlyph } from '#renderer/kit/styled/status/StateGlyph.tsx'
import { ComputerUseControls } from '#renderer/shell/pieces/ComputerUseControls.tsx'
import { type ComputerUse, isInControl, useComputerUse } from '#renderer/shell/stores/computerUse.ts'
import { Banner } from './Banner.tsx'
import styles from './banners.module.css'

/**
 * These icons are components of their own at module level because Banner draws its icon without
 * props. Made inside the bar, they would be new types at each draw and React would mount them
 * anew.
 */
const Running = () => <StateGlyph state="running" size={12} />
const Paused = () => <StateGlyph state="needs-you" size={12} />

/**
 * Draws nothing until there is a state. The bar and the question don't depend on each other: a
 * question can show while no agent is in control. The question is keyed by its id, so a second one
 * that replaces the first mounts anew and its arming time starts over.
 */
export function ComputerUseBar(): ReactNode {
  const { state, busy, run } = useComputerUse()
  if (!state) return null
  const consent = state.pendingConsent
  return (
    <>
      {isInControl(state) && (
        <Banner
          icon={state.mode === 'paused' ? Paused : Running}
          data-computer-use-bar={state.mode}
          actions={<ComputerUseControls {...{ state, busy, run }} />}
        >
          {translate(wordsFor(state))}
          <span className={styles.target}>{state.sessions.flatMap(({ target }) => target ?? []).join(', ')}</span>
        </Banner>
      )}
      {consent && <Question key={consent.id} {...{ consent, busy, run }} />}
    </>
  )
}

/**
 * Cleanup goes before the mode: a paused session with cleanup pending reads as cleanup, though its
 * icon is still the paused one.
 */
const wordsFor = ({ cleanupPending, mode }: ComputerUseState) =>
  cleanupPending
    ? 'computer_use.bar.cleanup'
    : mode === 'paused'
      ? 'computer_use.bar.paused'
      : 'computer_use.bar.active'

interface QuestionProps extends Pick<ComputerUse, 'busy' | 'run'> {
  consent: NonNullable<ComputerUseState['pendingConsent']>
}

/** It comes by itself, perhaps while the person types: no button has the focus, and none can be pressed at once. */
const ARMING_MS = 400

/**
 * Closing the dialog in any way, Escape included, counts as a no. The question doesn't close
 * itself after an answer; it goes when the state no longer holds this consent.
 */
function Question({ consent, busy, run }: QuestionProps) {
  const { id, headline, reason, lines } = consent
  // Only the button that allows waits for this. Until then it can't take the focus either, so an
  // Enter meant for something else doesn't grant access. The one that denies is held back by
  // `busy` alone.
  const isArmed = useArmed(ARMING_MS)
  // The id is that of the question on screen, so an answer can't be counted for a later one.
  const answer = (allow: boolean) => void run(({ respondConsent }) => respondConsent(id, allow))
  const deny = translate('computer_use.consent.deny')
  return (
    <ModalDialog
      open
      onOpenChange={(open) => open || answer(false)}
      title={headline || translate('computer_use.consent.title')}
      description={reason || undefined}
      closeLabel={deny}
      actions={
        <>
          <Button
            variant="ghost"
            disabled={busy}
            focusableWhenDisabled
            data-computer-use-consent-deny=""
            onClick={() => answer(false)}
          >
            {deny}
          </Button>
          <Button
            variant="primary"
            disabled={busy || !isArmed}
            focusableWhenDisabled={isArmed}
            data-computer-use-consent-allow=""
            onClick={() => answer(true)}
          >
            {translate('computer_use.consent.allow')}
          </Button>
        </>
      }
    >
      {lines.length > 0 && (
        <ul className={styles.lines}>
          {lines.map((line) => (
            <li key={line}>{line}</li>
          ))}
        </ul>
      )}
    </ModalDialog>
  )
}
