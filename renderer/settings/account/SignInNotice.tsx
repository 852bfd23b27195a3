/*
 * Asks the person to sign in and starts it from the notice's own button, which loads during the
 * wait.
 */
import type { ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { handsFocusInPage } from '#renderer/shell/pieces/settings/handFocus.ts'
import { useSignIn } from './useSignIn.ts'

/** Stands where a page of the settings needs an account. */
export function SignInNotice({ title }: { title: string }): ReactNode {
  // After a failed try the problem takes the place of `title` and the tone becomes a warning; the
  // button stays for another try.
  const { isWaiting, problem, begin } = useSignIn()
  return (
    <div ref={handsFocusInPage}>
      <Notice
        tone={problem === null ? 'info' : 'warning'}
        title={problem ?? title}
        action={{ label: translate('signin.sign_in'), onPress: () => void begin(), loading: isWaiting }}
      />
    </div>
  )
}
