/** Where the page's draft belongs. A message that was written before a place was chosen follows its writer there. */
import { useContext, useLayoutEffect, useRef } from 'react'
import { type Draft, isEmptyDraft } from '#renderer/foundation/kept/draft.ts'
import { composerStore, draftScope, flushDraft, written } from '#renderer/foundation/kept/drafts.ts'
import { joinLines } from '#renderer/foundation/kept/draftRecord.ts'
import { AppContext, HostContext } from '#renderer/foundation/state/contexts.ts'
import { chosenFolder } from '#renderer/foundation/state/list/folders.ts'
import { moveWords, restOf, wasWrittenIn } from '#renderer/foundation/kept/moveWords.ts'
import { type DraftFacts, homeDraftKey, isPlaceGone, isUnplaced } from './pageState.ts'
import type { HomeProject } from './slots.ts'

function draftPlace(facts: DraftFacts, project?: HomeProject) {
  const { host, start } = facts
  const person = host.account.person?.id ?? null
  const draftKey = homeDraftKey(host, start, project)
  const placing = isUnplaced(facts, project) ? 'unplaced' : isPlaceGone(start) ? 'gone' : 'placed'
  return {
    ...{ draftKey, scope: draftScope(person, draftKey), placing, owner: JSON.stringify([person, project?.id]) },
    ...{ folder: chosenFolder(host), inCloud: start.place?.startsWith('cloud:') === true },
  }
}

/**
 * By the scope of a folder that can't be reached: what was written for it before. That waits for the folder, which may be on
 * a disk that isn't plugged in. Only what is written since has no place.
 */
const waiting = new Map<string, Promise<Draft>>()

async function read(scope: string): Promise<Draft> {
  await flushDraft(scope)
  return written(composerStore(scope).getState())
}

function noteFolder({ scope, placing }: DraftPlace, { host }: DraftFacts, project?: HomeProject) {
  if (placing !== 'unplaced') waiting.delete(scope)
  else if (!project && chosenFolder(host) !== null && !waiting.has(scope)) waiting.set(scope, read(scope))
}

type DraftPlace = ReturnType<typeof draftPlace>

function isPlacing(before: DraftPlace, now: DraftPlace) {
  if (before.scope === now.scope || before.owner !== now.owner || now.placing !== 'placed') return false
  // Whoever sends a message to the cloud instead, or back, has chosen that for the words that they see.
  const isElsewhere = before.folder === now.folder && (before.inCloud || now.inCloud)
  return before.placing === 'unplaced' || isElsewhere
}

export function useDraftPlace(facts: DraftFacts, project?: HomeProject): DraftPlace {
  const host = useContext(HostContext)!
  const app = useContext(AppContext)!
  const { start } = facts
  const place = draftPlace(facts, project)
  const last = useRef(place)
  const look = useRef(() => place)
  useLayoutEffect(() => {
    look.current = () =>
      draftPlace({ host: host.getState().state, start, workspace: app.getState().workspace }, project)
  })

  // At once: the next letter goes to the new place already.
  // biome-ignore lint/correctness/useExhaustiveDependencies: another place has another scope
  useLayoutEffect(() => {
    const before = last.current
    last.current = place
    noteFolder(place, facts, project)
    void followWriter(before, () => look.current())
  }, [place.scope, place.placing])

  // A folder can open with a conversation in place of this page: then the message waits on the page behind it.
  useLayoutEffect(() => () => void followWriter(last.current, () => look.current()), [])
  return place
}

/** `look` tells where the writer is by now. */
async function followWriter(from: DraftPlace, look: () => DraftPlace) {
  const resting = restOf(from.scope)
  const before = waiting.get(from.scope)
  for (let to = look(); isPlacing(from, to); to = look()) {
    const { scope } = to
    const isHere = () => look().scope === scope
    const [hadWords, { wasSent, problem }] = await Promise.all([wasWrittenIn(scope), resting])
    const stays = wasSent ? null : await before
    if (!isHere()) continue
    await moveWords({
      ...{ from: from.scope, to: scope, stays: stays ?? null },
      // Who has sent it must learn that it is still there, whatever else is.
      isWanted: (there) => isHere() && (wasSent || !hadWords || isEmptyDraft(there)),
      // The place can have changed in the middle of a word.
      joinTexts: (there, moved) => (wasSent || hadWords ? joinLines(moved, there) : moved + there),
      problem: wasSent && problem ? { kind: problem.kind, message: problem.message } : null,
    })
    if (isHere()) return
  }
}
