/** Joins this window with the small one on the desktop: tells it how things stand, and does what is asked there. */
import { type ReactNode, useContext, useEffect, useMemo, useRef, useState } from 'react'
import type { FloatingApi } from '#core/bridge/hostApi.ts'
import { useRecentFolders } from '#renderer/composer/home/useRecentFolders.ts'
import { deleteRecords } from '#renderer/foundation/kept/records.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { AppContext, HostContext, useApp, useHost, useRegistry } from '#renderer/foundation/state/contexts.ts'
import {
  floatingHost,
  openFloatingChannel,
  setFloatingState,
  useFloatingState,
} from '#renderer/foundation/state/floating.ts'
import { CallSlot } from '#renderer/shell/slots.ts'
import { useCurrentVuzezColor } from '#renderer/vuzez/look/currentColour.ts'
import { ASK_SCOPE, type FloatingFile, type FloatingMessage, readFloatingMessage } from './messages.ts'
import { type FloatingNeeds, runFloatingCommand } from './run.ts'
import { searchFolder } from './searchFolder.ts'
import { buildFloatingSnapshot } from './snapshot.ts'

/**
 * Draws nothing where there is no host for a small window. The check sits in a component of its
 * own, so that `Joined` can count on a host and call its hooks without conditions.
 */
export function FloatingBridge(): ReactNode {
  const [floating] = useState(floatingHost)
  return floating && <Joined floating={floating} />
}

/**
 * Must be called below both providers. The object is memoised because effects depend on it: a new
 * one at each render would end and renew the command listener and publish the name again.
 */
function useNeeds(): FloatingNeeds {
  const api = useHost(({ api }) => api)
  const host = useContext(HostContext)!
  const app = useContext(AppContext)!
  const registry = useRegistry()
  return useMemo(() => ({ api, host, app, registry }), [api, host, app, registry])
}

/**
 * Commands are heard whether the small window is open or closed; only what gets published depends
 * on that.
 */
function Joined({ floating }: { floating: FloatingApi }): ReactNode {
  const needs = useNeeds()
  const { open } = useFloatingState()
  const name = useApp(({ vuzez }) => vuzez.name)
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const before = useRef(person)

  useEffect(() => {
    // The present state is asked for once and later ones are pushed. The flag drops an answer that
    // arrives after this has unmounted.
    let isOver = false
    floating.state().then(
      (state) => {
        if (state && !isOver) setFloatingState(state)
      },
      () => {},
    )
    const off = floating.onChanged(setFloatingState)
    return () => {
      isOver = true
      off()
    }
  }, [floating])

  // The nonce goes back with the result, so that the host can match replies to commands that
  // overlap.
  useEffect(
    () => floating.onRun(async ({ nonce, command }) => floating.reply(nonce, await runFloatingCommand(needs, command))),
    [floating, needs],
  )

  // Half a question is nobody else's.
  useEffect(() => {
    // Only the step from a known person to none deletes the draft. At the first run both are
    // equal, so starting without anybody leaves it alone.
    if (before.current && !person) void deleteRecords(`draft:${ASK_SCOPE}`)
    before.current = person
  }, [person])

  // `Named` publishes in an effect that doesn't depend on the name. The key mounts it anew when
  // the name changes, and that is what sends the new one.
  return open ? <Following {...{ floating, needs }} /> : <Named key={name} {...{ floating, needs }} />
}

interface Ends {
  floating: FloatingApi
  needs: FloatingNeeds
}

/** While the small window is closed, the host needs no more than the name, for its menu. */
function Named({ floating, needs }: Ends): ReactNode {
  useEffect(() => {
    // Read once from the stores and not through hooks, so that a busy conversation causes no work
    // while nobody looks.
    const { app, registry, host } = needs
    const { workspace: folder } = host.getState().state
    const around = { color: null, folder, folders: [], files: [], calls: false }
    floating.publish(buildFloatingSnapshot(app.getState(), registry, around))
  }, [floating, needs])
  return null
}

/**
 * Mounted while the small window is open. It publishes the full picture and answers the searches
 * for files that are made there.
 */
function Following({ floating, needs }: Ends): ReactNode {
  const { api, app, registry } = needs
  const vuzez = useApp(({ vuzez }) => vuzez)
  const conversations = useApp(({ conversations }) => conversations)
  const color = useCurrentVuzezColor()
  const folder = useHost(({ state }) => state.workspace)
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  const recent = useRecentFolders().folders
  const [chosen, choose] = useState<string | null>(null)
  const [files, setFiles] = useState<readonly FloatingFile[]>([])
  // The folder chosen over there comes first, and the workspace stands in until there is one.
  const asked = chosen ?? folder

  useEffect(() => {
    const channel = openFloatingChannel()
    if (!channel) return
    // What can't be read as a message is passed over. An answer repeats the fields of its request,
    // so the asker can tell which search it belongs to. While the engine isn't ready the answer is
    // an empty list.
    channel.onmessage = async ({ data }) => {
      const message = readFloatingMessage(data)
      if (message?.type === 'folder-selected') choose(message.folder)
      if (message?.type !== 'mention-search') return
      const hits = isReady ? await searchFolder({ api, app, registry, folder }, message.folder, message.query) : []
      channel.postMessage({ ...message, type: 'mention-results', hits: [...hits] } satisfies FloatingMessage)
    }
    return () => channel.close()
  }, [api, app, registry, folder, isReady])

  // An empty query fetches the files that travel with the snapshot. When the folder changes first,
  // the flag discards the slower answer for the former one. A failed search leaves the list as it
  // was.
  useEffect(() => {
    if (!asked || !isReady) return setFiles([])
    let isOver = false
    searchFolder({ api, app, registry, folder }, asked, '').then(
      (found) => !isOver && setFiles(found),
      () => {},
    )
    return () => {
      isOver = true
    }
  }, [api, app, registry, folder, asked, isReady])

  // The workspace leads, and the set drops its repetition: "/work" with recent "/work" and
  // "/harbour" gives "/work", "/harbour".
  const folders = new Set([...(folder ? [folder] : []), ...(recent ?? [])])
  const calls = 'liveVoiceSettings' in api && isFilled(CallSlot)
  const around = { color, folder, folders: [...folders], files, calls }
  // The snapshot is a new object at each render, but equal content gives equal text. With the text
  // as the dependency, the host hears something only when the content differs.
  const text = JSON.stringify(buildFloatingSnapshot({ vuzez, conversations }, registry, around))
  useEffect(() => floating.publish(JSON.parse(text)), [floating, text])
  return null
}
