/** All of an open conversation but its composer. Nothing here is drawn again for a word of a reply: only the transcript. */
import { type ReactNode, useEffect, useMemo, useRef, useState } from 'react'
import { ConversationHeader } from '#renderer/composer/header/ConversationHeader.tsx'
import { turnOfEntry } from '#renderer/composer/sending/stoppedMarks.ts'
import { DiskLowLine } from '#renderer/composer/status/diskLow.tsx'
import { GoalLine } from '#renderer/composer/status/GoalLine.tsx'
import { playCueOnce } from '#renderer/foundation/notices/sounds.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { useApp, useHost, useRegistry } from '#renderer/foundation/state/contexts.ts'
import { useConversation, useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import type { DecisionBandHandle } from '#renderer/transcript/approvals/DecisionBand.tsx'
import type { TranscriptHandle } from '#renderer/transcript/list/types.ts'
import { PublishProvider } from '#renderer/transcript/publish/PublishProvider.tsx'
import { ThreadInfoContext, useThreadInfoLoader } from '#renderer/transcript/threadInfo/threadInfo.ts'
import { ConnectionNotices, useReconnect } from './ConnectionNotices.tsx'
import { ConversationFooter } from './ConversationFooter.tsx'
import type { Facts, ViewProps } from './facts.ts'
import { NeedsDrawerFeed } from './NeedsDrawerFeed.tsx'
import { ReplyCards } from './ReplyCards.tsx'
import { GroupTypingLine, VoiceTaskCard } from './slots.ts'
import { TranscriptPane } from './TranscriptPane.tsx'
import { useAnnouncements } from './useAnnouncements.ts'
import { useNeedFocus } from './useNeedFocus.ts'
import { useThreadActions } from './useThreadActions.ts'
import { useTitle } from './useTitle.ts'
import styles from './view.module.css'

const AgentRollups = lazyPart(async () => (await import('#renderer/transcript/agents/AgentRollups.tsx')).AgentRollups)
const ReceiptDialog = lazyPart(async () => (await import('#renderer/composer/rewind/ReceiptDialog.tsx')).ReceiptDialog)
const RewindDialog = lazyPart(async () => (await import('#renderer/composer/rewind/RewindDialog.tsx')).RewindDialog)

/**
 * Joins the pieces that have to reach one another. The transcript and the band are reached through
 * refs, which `useNeedFocus` takes, and the band reports back through `setInBand`.
 */
export function Conversation(view: ViewProps): ReactNode {
  const { facts, outbox, composer } = view
  const { id, threadId, shared, running } = facts
  const transcript = useRef<TranscriptHandle>(null)
  const band = useRef<DecisionBandHandle>(null)
  // The approval that the band last reported. It may have been answered since, so it is used only
  // through `useBandApproval`, which looks it up among those still waiting.
  const [inBand, setInBand] = useState<string | null>(null)
  const title = useTitle(id)
  const workspace = useFollowedFolder(facts)
  const actions = useThreadActions(facts)
  const reconnect = useReconnect(facts)
  const bandApprovalId = useBandApproval(facts, inBand)
  const focus = useNeedFocus(facts, { transcript, band, bandApprovalId })

  // `follow` reads the ref when it is called, not now, so the transcript may mount later than
  // this. What `show` returns becomes the cleanup, and runs before another outbox or composer is
  // shown and when the conversation closes.
  useEffect(
    () => outbox.show({ follow: () => transcript.current?.follow(), restore: composer.restore }),
    [outbox, composer],
  )
  useAnnouncements(id)
  useTurnEnd(facts)

  return (
    <Providers facts={facts}>
      <ConversationHeader
        {...{ facts, title, workspace }}
        needs={<NeedsDrawerFeed {...view} title={title} focus={focus} />}
      />
      <div className={styles.top}>
        {!shared && <GoalLine />}
        {!shared && <VoiceTaskCard threadId={threadId} workspace={workspace} />}
        <AgentRollups />
        <ReplyCards id={id} />
        <ConnectionNotices facts={facts} reconnect={reconnect} />
        <DiskLowLine />
      </div>
      <TranscriptPane {...{ facts, outbox, actions, bandApprovalId }} apiRef={transcript} />
      {shared && <GroupTypingLine />}
      <ConversationFooter
        {...view}
        {...{ actions, band }}
        onBandShow={setInBand}
        isReconnecting={reconnect.isRunning}
      />
      {!shared && <ReceiptDialog key={threadId} threadId={threadId} />}
      {!shared && <RewindDialog threadId={threadId} running={running} />}
    </Providers>
  )
}

/** It follows the whole conversation; its children are the same elements each time, and so aren't drawn again. */
function Providers({ facts, children }: { facts: Facts; children: ReactNode }): ReactNode {
  const { id, threadId, shared, activeTurnId, running } = facts
  const api = useHost(({ api }) => api)
  const registry = useRegistry()
  const handle = useConversation(id)
  // Making room adds an entry, but no turn.
  const reloadKey = `${activeTurnId}:${handle?.state.turns.size}:${handle?.view.transcript.length}`
  // The key is a plain string, so the many renders of a running reply look the same to the loader.
  // With turn t1 active, 3 turns and 12 entries it is `t1:3:12`, and a change that adds neither a
  // turn nor an entry keeps it. A shared conversation passes null for the thread.
  const loaded = useThreadInfoLoader(api, shared ? null : threadId, reloadKey, !running)
  const info = useMemo(() => {
    // Looks the entry up when asked, in the state of that moment. So `info` needn't be made anew
    // as entries arrive, and the readers of the context aren't drawn again with each render of
    // this component.
    const turnOf = (entry: string) => turnOfEntry(registry.get(id)?.conv.store.getState().entries.get(entry))
    return { ...loaded, turnOf }
  }, [loaded, registry, id])
  // Without a handle none of the children are mounted, header and footer included.
  if (!handle) return null
  return (
    <ThreadInfoContext value={info}>
      <PublishProvider handle={handle}>{children}</PublishProvider>
    </ThreadInfoContext>
  )
}

/** The band shows the first waiting approval unless the person has picked another there. */
const useBandApproval = ({ id, canAnswer }: Facts, picked: string | null): string | null =>
  useConversationPart(({ view: { approvals } }) => {
    // A picked approval that no longer waits isn't found, and the first one takes its place. With
    // picked b and waiting a, c, the answer is a.
    const shown = approvals.find((approval) => approval.id === picked) ?? approvals[0]
    // Null also for a person who may not answer, even while approvals wait.
    return canAnswer && shown ? shown.id : null
  }, id)

/** Takes the window to the folder that the conversation works in, and answers that folder. */
function useFollowedFolder({ id, shared }: Facts): string | null {
  const followFolder = useApp(({ followFolder }) => followFolder)
  const isHome = useApp(({ homeId }) => homeId === id)
  const shown = useHost(({ state }) => state.workspace)
  // The `||` turns an empty folder into null, the same as for a shared conversation and for the
  // home one: none of them has a folder of its own.
  const own = useConversationPart(({ state }) => (shared || isHome ? null : state.workspace || null), id)
  const hasFolder = shown !== null
  useEffect(() => {
    // Depends on whether the window has a folder, not on which. If the person goes from one folder
    // to another, this doesn't run again and pull the window back.
    if (HOST_CAN.folders && hasFolder) followFolder(id, own)
  }, [followFolder, id, own, hasFolder])
  // A conversation without a folder of its own, such as the home one, answers the folder that the
  // window shows.
  return shared ? null : (own ?? shown)
}

function useTurnEnd({ id, shared, running }: Facts): void {
  const refreshChanges = useApp(({ refreshChanges }) => refreshChanges)
  // Only an outcome of the kind `ready` gives a token. After any other the turn ends without a
  // sound.
  const ready = useConversationPart(({ view: { outcome } }) => (outcome?.kind === 'ready' ? outcome.token : null), id)
  const wasRunning = useRef(running)
  useEffect(() => {
    // The old value has to be read before the next line overwrites it. The ref starts with the
    // present value, so opening a conversation that is already at rest doesn't count as an end.
    const hasEnded = wasRunning.current && !running
    wasRunning.current = running
    if (hasEnded && !shared) void refreshChanges()
    // The conversation is part of the key, so equal tokens in two conversations don't pass for the
    // same cue.
    if (hasEnded && ready !== null) playCueOnce('done', `${id} ${ready}`)
  }, [id, running, shared, ready, refreshChanges])
}
