/** Why the account's pull requests can't be listed, or not all of them, and what to do about it. */
import type { ReactNode } from 'react'
import { copyText } from '#renderer/foundation/page/copyText.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { CopyIcon } from '#renderer/kit/icons/icons.ts'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { ExternalLink } from '#renderer/kit/styled/references/Links.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { usePullRequests } from '#renderer/review/pulls/state.ts'
import type { PullsPage } from './pageState.ts'
import styles from './pulls.module.css'
import { problemText } from './words.ts'

const programPage = 'https://cli.github.com'
/**
 * Both shown and copied from here, so the two can't differ.
 */
const signInCommand = 'gh auth login'

/**
 * Picks one of four outcomes: nothing, a warning, an error with a retry, or a section with
 * instructions. A problem goes before a warning, which is looked at only when there is no problem.
 */
export function AccountTrouble({ page }: { page: PullsPage }): ReactNode {
  const problem = usePullRequests(({ accountProblem }) => accountProblem)
  const warning = usePullRequests(({ accountWarning }) => accountWarning)
  // The person has switched it off.
  if (problem?.kind === 'refused') return null
  // The warning's value completes the text key, so each possible value needs a text of its own
  // under `pulls.warning_`.
  if (!problem) return warning && <Notice tone="warning">{translate(`pulls.warning_${warning}`)}</Notice>

  // Shared by the notice and by the button of the section, so both try again in the same way.
  const again = { label: translate('action.try_again'), onPress: page.refresh }
  // These two kinds need a step outside the app, installing the program or signing in to it, and
  // get their own section below. For the others trying again is all that can be offered.
  if (problem.kind !== 'missing' && problem.kind !== 'signed_out') {
    return <Notice tone="error" title={problemText(problem)} action={again} />
  }
  // The kind is now `missing` or `signed_out`: the first leads to the program's page, the second
  // shows the command to run. The button lets the person check again afterwards.
  return (
    <section role="alert" className={styles.trouble} data-pulls-trouble={problem.kind}>
      <h2>{translate(`pulls.account_${problem.kind}`)}</h2>
      {problem.kind === 'signed_out' ? (
        <SignIn />
      ) : (
        <ExternalLink href={programPage} onOpen={page.openAddress}>
          {translate('pulls.install_gh')}
        </ExternalLink>
      )}
      <Button onClick={again.onPress}>{again.label}</Button>
    </section>
  )
}

function SignIn() {
  const toasts = useToastManager()
  const copy = () => {
    // The toast appears only if `copyText` reports success.
    if (copyText(signInCommand)) toasts.add({ title: translate('action.copied'), data: { tone: 'success' } })
  }
  return (
    <>
      <p>{translate('pulls.account_signed_out_hint')}</p>
      <div className={joinClasses(styles.command, 'card')}>
        <code>{signInCommand}</code>
        <Button variant="ghost" data-size="compact" icon={<CopyIcon size={14} />} onClick={copy}>
          {translate('network.allow_copy_command')}
        </Button>
      </div>
    </>
  )
}
