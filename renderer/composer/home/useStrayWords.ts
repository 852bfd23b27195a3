import { useEffect } from 'react'
import { draftScope } from '#renderer/foundation/kept/drafts.ts'
import { joinLines } from '#renderer/foundation/kept/draftRecord.ts'
import { useHost, useRegistry } from '#renderer/foundation/state/contexts.ts'
import { missingSessions } from '#renderer/foundation/state/conversations/remembered.ts'
import { moveWords } from '#renderer/foundation/kept/moveWords.ts'

/** What a try that didn't end has brought already isn't said twice. */
const joinBelow = (there: string, moved: string) =>
  `\n${there}`.endsWith(`\n${moved}`) ? there : joinLines(there, moved)

/** Takes in what was written for conversations that turned out not to exist. Null: this draft is no place for it. */
export function useStrayWords(to: string | null): void {
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const registry = useRegistry()
  useEffect(() => {
    if (to === null) return
    async function takeIn() {
      for (const id of missingSessions.read()) {
        const isOver =
          registry.has(id) || (await moveWords({ from: draftScope(person, id), to: to!, joinTexts: joinBelow }))
        if (isOver) missingSessions.drop((one) => one === id)
      }
    }
    void takeIn()
    return missingSessions.follow(() => void takeIn())
  }, [to, person, registry])
}
