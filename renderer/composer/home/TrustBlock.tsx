/*
 * Puts the question of trust for one folder and carries out the answer. Agreeing calls the app's
 * `trust` and shows progress or failure here; declining and switching to the scratch folder are
 * handed on. While an agreement is under way the other two answers are disabled. The group itself
 * can hold the focus and gives it up to the composer when somebody types.
 */
import { type KeyboardEvent, useId, useState } from 'react'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { plainPath } from '#renderer/foundation/state/list/folders.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { FolderIcon } from '#renderer/kit/icons/icons.ts'
import { hasCommandModifier } from '#renderer/shell/keyboard/keyTests.ts'
import { splitFolder } from './folders.ts'
import styles from './home.module.css'
import { useOpenFolder } from './useRecentFolders.ts'

/** Asks whether the agent may work in a folder that is open for the first time. `onType` gives the composer the focus. */
export function TrustBlock({ folder, onType }: { folder: string; onType(): void }) {
  const trust = useApp(({ trust }) => trust)
  const skipTrust = useApp(({ skipTrust }) => skipTrust)
  const scratch = useHost(({ state }) => state.scratchFolder)
  const openFolder = useOpenFolder()
  // A failure leaves the buttons usable, so the person can try again; the next try goes back to
  // `working` and so clears the message.
  const [step, setStep] = useState<'asked' | 'working' | 'failed'>('asked')
  const hintId = useId()
  const isWorking = step === 'working'
  const path = plainPath(folder)
  // The path is drawn in two pieces, cut where the name last occurs. With the name "api",
  // "/api/src/api" becomes "/api/src/" and "api"; the first occurrence would cut it at the wrong
  // place.
  const { name } = splitFolder(path)

  async function agree() {
    setStep('working')
    // A rejected call counts as a refusal, so `step` cannot stay at `working`. Success merely
    // returns to `asked`: the block does not remove itself but goes when the page's state moves
    // on.
    const isTrusted = await trust(true).catch(() => false)
    setStep(isTrusted ? 'asked' : 'failed')
  }

  /** The question has the focus, but whoever just begins to write loses no letter to it. */
  function passLetterOn(event: KeyboardEvent) {
    // Keys pressed on one of the buttons are left alone, as are shortcuts. Named keys such as
    // Enter or Tab have more than one character and drop out too. Spreading the string counts code
    // points, so a character made of two UTF-16 units still passes as one.
    if (event.target !== event.currentTarget || [...event.key].length > 1 || hasCommandModifier(event)) return
    // The event is kept from handlers further out, but its default is not prevented: the focus
    // moves during keydown, so the browser types the letter into the composer.
    event.stopPropagation()
    onType()
  }

  return (
    // biome-ignore lint/a11y/useSemanticElements: a question with its answers, and no form
    <div
      role="group"
      tabIndex={-1}
      className={styles.question}
      aria-label={translate('trust.heading')}
      aria-describedby={hintId}
      data-trust-question=""
      onKeyDown={passLetterOn}
    >
      <p id={hintId} className={styles.hint}>
        {translate('trust.hint')}
      </p>
      <p className={styles.place} title={path} data-trust-path="">
        <FolderIcon size={14} />
        <span className="path">
          <span>{path.slice(0, path.lastIndexOf(name))}</span>
          <span>{path.slice(path.lastIndexOf(name))}</span>
        </span>
      </p>
      <div className={styles.actions} data-trust="">
        <Button variant="primary" loading={isWorking} data-action="trust" onClick={() => void agree()}>
          {translate('action.trust_folder')}
        </Button>
        <Button disabled={isWorking} data-action="skip-trust" onClick={skipTrust}>
          {translate('action.not_now')}
        </Button>
        {scratch && HOST_CAN.folders && (
          <Button disabled={isWorking} data-action="switch-no-folder" onClick={() => void openFolder(scratch)}>
            {translate('trust.switch_no_folder')}
          </Button>
        )}
      </div>
      <p role="status" className={styles.failure}>
        {step === 'failed' && translate('trust.failed')}
      </p>
    </div>
  )
}
