import { useRef, useState } from 'react'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

/** Signing in from a page of the settings. It goes on in the browser, until the host says how it has ended. */
export function useSignIn() {
  const api = useHost(({ api }) => api)
  const [isWaiting, setWaiting] = useState(false)
  const [problem, setProblem] = useState<string | null>(null)
  const isGivenUp = useRef(false)
  return {
    isWaiting,
    problem,
    async begin() {
      isGivenUp.current = false
      setProblem(null)
      setWaiting(true)
      const state = await api.signIn({}).catch(() => null)
      setWaiting(false)
      if (isGivenUp.current || !state || state.account.signedIn) return
      setProblem(state.account.message ?? state.engine.message ?? translate('signin.failed'))
    },
    cancel() {
      isGivenUp.current = true
      api.cancelSignIn?.().catch(() => {})
    },
  }
}
