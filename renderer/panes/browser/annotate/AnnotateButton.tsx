/*
 * Takes a picture of the page, lets the person draw on it in a dialog, and attaches the result to
 * the message. `taken` drives it all: while it is set the dialog is open, and clearing it closes
 * the dialog and frees the bitmap.
 */
import { type ReactNode, useEffect, useState } from 'react'
import type { MessageImage } from '#core/records/images.ts'
import { activeComposer, type ComposerHandle } from '#renderer/foundation/kept/composer.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { AnnotateIcon } from '#renderer/kit/icons/icons.ts'
import styles from '#renderer/panes/browser/browser.module.css'
import { useMessage } from '#renderer/panes/browser/usePictureToMessage.ts'
import { AnnotateDialog } from './AnnotateDialog.tsx'

interface AnnotateButtonProps {
  disabled: boolean
  /** A picture of what is shown now. Null: there is none, and the person knows. */
  take(): Promise<MessageImage | null>
  attach(image: MessageImage): void
}

export function AnnotateButton({ disabled, take, attach }: AnnotateButtonProps): ReactNode {
  const message = useMessage()
  const [taken, setTaken] = useState<{ picture: ImageBitmap; composer: ComposerHandle | null } | null>(null)
  // A bitmap holds its memory until it is closed. The cleanup closes the old one when `taken`
  // changes and the last one when the button goes away.
  useEffect(() => () => taken?.picture.close(), [taken])

  async function begin() {
    const image = await take()
    if (!image) return
    try {
      // `atob` gives one character for each byte, so the character codes are the bytes.
      const bytes = Uint8Array.from(atob(image.dataBase64), (sign) => sign.charCodeAt(0))
      const picture = await createImageBitmap(new Blob([bytes], { type: image.mime }))
      // The composer is noted together with the picture, for `finish` to compare.
      setTaken({ picture, composer: activeComposer() })
    } catch {
      // Broken base64 and an image that can't be decoded both end here, before any dialog opens.
      message.fail('browser.screenshot_failed')
    }
  }
  // A picture that is too heavy returns early and leaves the dialog open with its boxes. The other
  // two outcomes, attached or without its message, close it.
  function finish(image: MessageImage | null) {
    // The message that it was meant for may be gone.
    if (activeComposer() !== taken?.composer) message.missing()
    else if (!image) return message.fail('browser.screenshot_failed')
    else attach(image)
    setTaken(null)
  }

  const label = translate('browser.annotate')
  return (
    <>
      <Button
        variant="ghost"
        data-size="compact"
        aria-label={label}
        title={label}
        icon={<AnnotateIcon size={16} />}
        disabled={disabled}
        className={styles.dial}
        onClick={() => void begin()}
      >
        <span>{label}</span>
      </Button>
      {taken && <AnnotateDialog picture={taken.picture} onClose={() => setTaken(null)} onAttach={finish} />}
    </>
  )
}
