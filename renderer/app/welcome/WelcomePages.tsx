/** Where pages don't run in the desktop application: what is missing before one can work. */
import { type ReactNode, useState } from 'react'
import { EntryPage } from '#renderer/app/EntryPage.tsx'
import { LateConnectionDetails } from '#renderer/shell/feedback/late.ts'
import { Creature } from '#renderer/shell/slots.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'

const creature = <Creature size={120} morphing interactive />

/** On the web, for who isn't signed in, or no longer. */
export function WebWelcomePage(): ReactNode {
  useLocale()
  const { state, api } = useHost()
  const refresh = useApp((app) => app.refresh)
  const [busy, setBusy] = useState(false)
  const [problem, setProblem] = useState<string | null>(null)
  const { expired = false, message } = state.account

  async function signIn() {
    setProblem(null)
    setBusy(true)
    try {
      const { account } = await api.signIn({})
      if (account.signedIn) await refresh()
      else setProblem(account.message ?? translate('signin.failed'))
    } catch {
      setProblem(translate('signin.failed'))
    } finally {
      setBusy(false)
    }
  }

  return (
    <main data-web-welcome="" data-session-expired={expired ? '' : undefined}>
      <EntryPage
        title={translate(expired ? 'account.sign_in_again' : 'web.welcome_title')}
        lines={
          expired
            ? [translate('session.expired_settings')]
            : [translate('web.welcome_line'), translate('web.welcome_boundary')]
        }
        action={
          <>
            <Button variant="primary" loading={busy} onClick={() => void signIn()}>
              {translate(expired ? 'account.sign_in_again' : 'signin.sign_in')}
            </Button>
            {expired && <LateConnectionDetails state={state} api={api} />}
          </>
        }
        problem={problem ?? (expired ? null : message)}
      >
        {creature}
      </EntryPage>
    </main>
  )
}

/** In a tab that no Engine answers to. */
export function EngineWelcomePage(): ReactNode {
  useLocale()
  return (
    <main data-engine-welcome="">
      <EntryPage
        title={translate('web.engine_link_title')}
        lines={[translate('web.engine_link_line'), translate('web.engine_link_detail')]}
        action={<Button onClick={() => location.reload()}>{translate('action.try_again')}</Button>}
      >
        {creature}
      </EntryPage>
    </main>
  )
}
