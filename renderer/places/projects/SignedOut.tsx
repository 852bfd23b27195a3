/*
 * Tells a signed-out person about the account's projects and asks them to sign in, in a popover
 * beside the button. After signing in, the creation of a project begins, unless `isOpening` says
 * that an existing one was wanted.
 */
import { type ReactNode, useState } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { SignInAskPopover } from '#renderer/shell/signIn/signInAsk.ts'
import { setPlaceCreating } from '#renderer/shell/stores/place.ts'
import styles from './projects.module.css'

/** An account has projects too. `isOpening`: the person came for one that is there, and not to make another. */
export function SignedOut({ isOpening = false }: { isOpening?: boolean }): ReactNode {
  // Held as state and not as a ref, so that the popover is drawn with the element as its anchor.
  const [button, setButton] = useState<HTMLElement | null>(null)
  const [isAsking, setAsking] = useState(false)
  return (
    <div className={styles.nothing} data-projects-signed-out="">
      <p>{translate(isOpening ? 'projects.signed_out_open' : 'projects.signed_out')}</p>
      <Button ref={setButton} data-projects-sign-in="" onClick={() => setAsking(true)}>
        {translate('signin.sign_in')}
      </Button>
      {isAsking && (
        <SignInAskPopover
          open
          onOpenChange={setAsking}
          anchor={button}
          title={translate(isOpening ? 'projects.title' : 'projects.new')}
          body={translate('projects.create.description')}
          onSignedIn={() => isOpening || setPlaceCreating(true)}
        />
      )}
    </div>
  )
}
