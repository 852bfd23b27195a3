/** Signing out, after a word about what the person has written and not sent. */
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { signOut } from '#renderer/foundation/accountPrivacy.ts'
import { hasWordsLeft, letWordsGo } from '#renderer/foundation/kept/adoptRecords.ts'

/** Null: they stay signed in. */
export type WordsAnswer = 'keep' | 'delete' | null
type Asked = (answer: WordsAnswer) => void

const store = createStore<{ ask: Asked | null }>(() => ({ ask: null }))

/** The question that is open. */
export const useWordsAsk = (): Asked | null => useStore(store, ({ ask }) => ask)

function askAboutWords(): Promise<WordsAnswer> {
  store.getState().ask?.(null)
  return new Promise((done) => {
    const ask: Asked = (answer) => {
      if (store.getState().ask === ask) store.setState({ ask: null })
      done(answer)
    }
    store.setState({ ask })
  })
}

/** Answers what to tell the person when they wanted to go and are still signed in. */
export async function leaveAccount(api: Pick<HostApi, 'signOut' | 'state'>): Promise<string | null> {
  const personNow = async () => (await api.state().catch(() => null))?.account.person?.id ?? null
  const person = await personNow()
  if (person === null) return signOut(api)
  // What can't be read can't be looked for either. It stays.
  const isAsked = await hasWordsLeft(person).catch(() => true)
  const answer = isAsked ? await askAboutWords() : 'delete'
  if (answer === null || (await personNow()) !== person) return null
  await letWordsGo(person, answer === 'delete')
  const problem = await signOut(api)
  if (problem !== null) await letWordsGo(person, false)
  return problem
}
